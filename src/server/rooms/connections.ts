import type { Socket } from 'socket.io';
import { z } from 'zod';
import type { FailureCode } from '../../common/failure-codes';
import type { Answer, RoomClientEvents, RoomServerEvents } from '../../common/room-events';
import type { Person, ServerContext } from '../core/app';
import { badInput, Failure, sentenceFor } from '../core/failure';
import { parseLimited } from '../core/limited-parse';
import { perServer } from '../core/per-server';

/** One window of a person in a room. */
export interface RoomConnection {
  socket: Socket<RoomClientEvents, RoomServerEvents>;
  person: Person;
  roomId: string;
}

type Connect = (connection: RoomConnection) => void;

export const roomSocketHandlers = perServer<Connect[]>(() => []);

/**
 * Lets a feature listen to the room's connections. It is called in the connect event itself and must put its listeners
 * in place at once: what the page sent while it was offline arrives right after.
 */
export const onRoomConnection = (ctx: ServerContext, connect: Connect) => void roomSocketHandlers(ctx).push(connect);

/**
 * Answers an event of a page. What can't be read is dropped; a refusal reaches its sender as a sentence: in the answer
 * if the page asks for one, which is null when all went well, else as an event of its own. Arguments that a page leaves
 * out at the end count like those that it sends as null.
 */
export function listen<Args extends [z.ZodType, ...z.ZodType[]] | []>(
  { socket }: RoomConnection,
  event: keyof RoomClientEvents,
  args: Args,
  handle: (...args: z.output<z.ZodTuple<Args, null>>) => void | Promise<void>,
): void {
  const schema = z.tuple(args as [z.ZodType]);
  (socket as unknown as Socket).on(event, async (...sent: unknown[]) => {
    const answer = typeof sent.at(-1) === 'function' ? (sent.pop() as Answer) : null;
    const read = parseLimited(
      schema,
      args.map((_, index) => sent[index] ?? null),
      { error: () => 'This server can’t read that. Update the app.' },
    );
    try {
      if (!read.success) throw badInput(read.error.issues[0]!.message);
      await handle(...(read.data as unknown as z.output<z.ZodTuple<Args, null>>));
      answer?.(null);
    } catch (error) {
      if (!(error instanceof Failure)) console.error('[server]', event, error);
      const { code, about } = error instanceof Failure ? error : {};
      // A page would get null for what is undefined.
      const more: [FailureCode?, string?] = !code ? [] : about ? [code, about] : [code];
      if (answer) answer(sentenceFor(error), ...more);
      else socket.emit('error', sentenceFor(error), event, ...more);
    }
  });
}
