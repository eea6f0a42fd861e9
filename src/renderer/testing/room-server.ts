// biome-ignore lint/correctness/noNodejsModules: tests run in Node
import { createServer } from 'node:http';
import type { Socket as Line } from 'node:net';
import { Server, type Socket } from 'socket.io';
import type { ChatMessage } from '../../common/chat';
import type { RoomClientEvents, RoomServerEvents } from '../../common/room-events';
import type { RoomAgent, RoomSnapshot } from '../../common/rooms';

type Connection = Socket<RoomClientEvents, RoomServerEvents>;

export const message = (id: string, ts: number, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  roomId: 'r',
  ts,
  role: 'assistant',
  content: id,
  status: 'done',
  ...more,
});

export const agent = (id: string, more: Partial<RoomAgent> = {}): RoomAgent => ({
  id,
  roomId: 'r',
  label: id,
  backend: 'claude-code',
  runtime: 'local',
  status: 'idle',
  planMode: false,
  createdBy: 'owner',
  ...more,
});

export const snapshot = (more: Partial<RoomSnapshot> = {}): RoomSnapshot => ({
  messages: [],
  agents: [],
  hasMoreHistory: false,
  hasMoreByAgent: {},
  pendingApprovals: [],
  openPings: [],
  members: [],
  ...more,
});

/** A server on loopback that plays one side of a room. It notes all that the page says and answers as the test says. */
export async function startRoomServer() {
  const http = createServer();
  const io = new Server<RoomClientEvents, RoomServerEvents>(http);
  const lines: Line[] = [];
  http.on('connection', (line) => lines.push(line));
  await new Promise<void>((ready) => http.listen(0, '127.0.0.1', ready));
  const room = {
    url: `http://127.0.0.1:${(http.address() as { port: number }).port}`,
    io,
    /** Every handshake with what it brought along. */
    handshakes: [] as { name: unknown; token: unknown }[],
    /** Every event that a page sent, as "name" and its arguments. */
    received: [] as unknown[][],
    refuses: (_token: unknown): boolean | Error => false,
    joined: (_socket: Connection) => {},
    /** Cuts the lines as a lost network would. */
    drop: () => io.of('/').sockets.forEach((socket) => void socket.conn.close()),
    async close() {
      const closed = io.close();
      // A page that is just connecting would keep the server open for good.
      http.on('connection', (line) => line.destroy());
      for (const line of lines) line.destroy();
      await closed;
    },
  };
  io.use((socket, next) => {
    const { token } = socket.handshake.auth;
    room.handshakes.push({ name: socket.handshake.query.name, token });
    const refusal = room.refuses(token);
    next(refusal === true ? new Error('Sign in again.') : refusal || undefined);
  });
  io.on('connection', (socket) => {
    socket.onAny((...event) => room.received.push(event));
    room.joined(socket);
  });
  return room;
}
