import { isAway } from '../lib/no-answer';
import { desktop } from './platform';

const TRY_AGAIN_MS = 2000;
const LONGEST_AWAY_MS = 2 * 60_000;

/**
 * For what nobody should have to do a second time: asks again while the server is away, for two minutes, and never with the
 * sign-in of the next person. It may have lost the answer alone, so each try has the same `requestId`. `now` tells whether
 * the time counts in which a laptop sleeps.
 */
export async function untilBack<T>(
  ask: (requestId: string) => Promise<T>,
  now: () => number = () => performance.now(),
): Promise<T> {
  const requestId = crypto.randomUUID();
  const end = now() + LONGEST_AWAY_MS;
  let isSame = true;
  const stopListening = desktop.auth.onChange(() => {
    isSame = false;
  });
  try {
    for (;;) {
      try {
        return await ask(requestId);
      } catch (error) {
        if (isSame && isAway(error)) await new Promise((next) => setTimeout(next, TRY_AGAIN_MS));
        if (!isSame || !isAway(error) || now() > end) throw error;
      }
    }
  } finally {
    stopListening();
  }
}
