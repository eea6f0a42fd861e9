/*
 * Adds voice typing to the server as a socket namespace. A connection has to bring a valid token,
 * which settles who speaks; its session then gets `listen` to open a recogniser. `running` holds
 * the open ones, both to limit them per person and to close them with the server.
 */
import type { Namespace } from 'socket.io';
import type { DictationClientEvents, DictationServerEvents } from '../../common/dictation';
import { personByToken } from '../accounts/tokens';
import type { Feature } from '../core/app';
import { orHangUp } from '../core/server';
import { recogniser, type Speaker } from './recogniser';
import { serveDictation } from './session';
import type { Listener, Speech } from './speech';

const MAX_PER_PERSON = 2;

export const dictation: Feature = {
  name: 'dictation',
  migrations: [],
  register(_api, ctx) {
    /** Who speaks into each recogniser that runs. */
    const running = new Map<Listener, string>();
    ctx.onClose(() => {
      for (const listener of running.keys()) listener.close();
    });

    function listen(speech: Speech, speaker: Speaker): Listener | string {
      const own = [...running.values()].filter((personId) => personId === speaker.personId);
      if (own.length >= MAX_PER_PERSON) return 'You are already dictating in two other windows.';
      const listener = recogniser(ctx).listen(speech, speaker);
      // A string is a refusal to show to the person, and takes up no place.
      if (typeof listener === 'string') return listener;
      running.set(listener, speaker.personId);
      // `delete` is true only the first time, so closing twice frees the place and closes the
      // recogniser once.
      return { ...listener, close: () => running.delete(listener) && listener.close() };
    }

    const namespace: Namespace<DictationClientEvents, DictationServerEvents, object, Speaker> = ctx.io.of('/dictation');
    namespace.use((socket, next) =>
      orHangUp(socket, () => {
        const { token, orgId } = socket.handshake.auth;
        const person = personByToken(ctx.db, token);
        if (!person) return next(new Error('Sign in again.'));
        socket.join([`person:${person.id}`, `token:${person.tokenId}`]);
        // Whatever isn't a string counts as no workspace.
        socket.data = { personId: person.id, orgId: typeof orgId === 'string' ? orgId : null };
        next();
      }),
    );
    namespace.on('connection', (socket) => serveDictation(socket, (speech) => listen(speech, socket.data)));
  },
};
