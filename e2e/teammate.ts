/** Further people on the server of a running app, and history that nobody has to type. */
import { EventEmitter } from 'node:events';
import { join } from 'node:path';
import { io, type Socket } from 'socket.io-client';
import type { ChatMessage } from '../src/common/chat';
import { createPerson } from '../src/server/accounts/people';
import { issueToken } from '../src/server/accounts/tokens';
import type { ServerContext } from '../src/server/core/app';
import { openDatabase } from '../src/server/core/database';
import { transaction } from '../src/server/core/transaction';
import { roomById } from '../src/server/rooms/room';
import { addMessage, type NewMessage } from '../src/server/runs/messages';
import { recordPost } from '../src/server/spaces/post';
import type { DesktopApp } from './desktop-app';

/** Works on the server's store in one transaction, as the server would. Nothing is pushed to anybody. */
export function withStore<T>(app: DesktopApp, work: (ctx: ServerContext) => T): T {
  const db = openDatabase(join(app.home, 'server', 'server.db'));
  const io = { to: () => ({ emit() {} }) };
  const ctx = { db, events: new EventEmitter(), io, isOpen: () => false, onClose() {} } as unknown as ServerContext;
  try {
    // The write lock comes first: the server may commit between a read and a write of ours.
    return db.transaction(() => transaction(ctx, () => work(ctx))).immediate();
  } finally {
    db.close();
  }
}

export type Teammate = ReturnType<typeof addTeammate>;

/** A new account, which does over HTTP and sockets what its own app would. */
export function addTeammate(app: DesktopApp, name: string) {
  const { id, token } = withStore(app, ({ db }) => {
    const { id } = createPerson(db, { email: `${name.toLowerCase()}@example.com`, name, password: 'none' })!;
    return { id, token: issueToken(db, id) };
  });
  const sockets: Socket[] = [];
  return {
    id,
    name,
    async call(method: string, path: string, body?: object) {
      const headers = { Authorization: `Bearer ${token}`, ...(body && { 'Content-Type': 'application/json' }) };
      const response = await fetch(`${app.serverUrl}/api${path}`, {
        method,
        headers,
        body: body && JSON.stringify(body),
      });
      return JSON.parse((await response.text()) || 'null');
    },
    async socket(query: Record<string, string>, namespace = '', prepare?: (socket: Socket) => void): Promise<Socket> {
      const socket = io(app.serverUrl + namespace, {
        query,
        auth: { token },
        transports: ['websocket'],
        forceNew: true,
      });
      sockets.push(socket);
      prepare?.(socket);
      await new Promise<void>((connected) => socket.once('connect', connected));
      return socket;
    },
    close() {
      for (const socket of sockets) socket.disconnect();
    },
  };
}

/** Stores messages at the end of a room without pushing them: for rooms that nobody has open. */
export const storeMessages = (app: DesktopApp, messages: NewMessage[]): ChatMessage[] =>
  withStore(app, (ctx) =>
    messages.map((message) => {
      const added = addMessage(ctx, message);
      recordPost(ctx, roomById(ctx.db, added.roomId)!, added);
      return added;
    }),
  );
