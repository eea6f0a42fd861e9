import type { Namespace, Socket } from 'socket.io';
import { z } from 'zod';
import type { DictationClientEvents, DictationServerEvents } from '../../common/dictation';
import { personByToken } from '../accounts/tokens';
import type { Feature } from '../core/app';
import { orHangUp } from '../core/server';
import { type Listener, recogniser } from './recogniser';

/** After a stop the page waits 800 ms. */
const LAST_WORDS_MS = 700;
/** What was said before the start is heard is kept; that takes seconds at most. */
const MAX_EARLY_BLOCKS = 400;

const block = z.object({ audio: z.string().max(200_000) });

type DictationSocket = Socket<DictationClientEvents, DictationServerEvents>;

export const dictation: Feature = {
  name: 'dictation',
  migrations: [],
  register(_api, ctx) {
    const namespace: Namespace<DictationClientEvents, DictationServerEvents> = ctx.io.of('/dictation');
    namespace.use((socket, next) =>
      orHangUp(socket, () => {
        const person = personByToken(ctx.db, socket.handshake.auth.token);
        if (!person) return next(new Error('Sign in again.'));
        socket.join([`person:${person.id}`, `token:${person.tokenId}`]);
        next();
      }),
    );
    namespace.on('connection', (socket) => serve(socket, recogniser(ctx).listen));
  },
};

function serve(socket: DictationSocket, listen: ReturnType<typeof recogniser>['listen']): void {
  let listener: Listener | null = null;
  const early: Buffer[] = [];
  const close = () => {
    listener?.close();
    listener = null;
  };
  const fail = (message: string) => {
    close();
    socket.emit('dictation-error', { message });
  };

  socket.on('dictation-audio', (payload) => {
    const { data } = block.safeParse(payload);
    if (!data) return;
    const samples = Buffer.from(data.audio, 'base64');
    if (listener) listener.hear(samples);
    else if (early.length < MAX_EARLY_BLOCKS) early.push(samples);
  });
  socket.on('dictation-start', () => {
    if (listener) return;
    if (!listen) return fail('This server can’t turn speech into text yet.');
    listener = listen({
      partial: (text) => socket.emit('dictation-partial', { text }),
      final: (text) => socket.emit('dictation-final', { text }),
      fail,
    });
    for (const samples of early.splice(0)) listener.hear(samples);
  });
  socket.on('dictation-stop', async () => {
    const enough = new Promise((done) => setTimeout(done, LAST_WORDS_MS));
    await Promise.race([listener?.finish().catch(() => {}), enough]);
    socket.emit('dictation-ended');
    close();
  });
  socket.on('dictation-abort', close);
  socket.on('disconnect', close);
}
