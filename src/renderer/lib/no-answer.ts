import { isFailure } from '../../common/failure-codes';

/** After an update, the application's own server may have to bring the data of years up to date. */
let isServerStarting = false;

export function noteServer(isStarting: boolean): void {
  isServerStarting = isStarting;
}

export const STILL_STARTING = 'The server is still starting. This can take some minutes.';

/** The server took a request and said nothing. */
export class NoAnswer extends Error {
  constructor() {
    super(isServerStarting ? STILL_STARTING : 'The server doesn’t answer.');
  }
}

/** Whether a request failed because the server or a machine is away, so that the same may go well later. */
export function isAway(error: unknown): boolean {
  const { status } = Object(error) as { status?: unknown };
  return (
    error instanceof NoAnswer ||
    isFailure(error, 'machine_offline') ||
    // The browser's own words for a request that got no answer.
    (error instanceof TypeError && error.message === 'Failed to fetch') ||
    // A proxy's, for the server behind it.
    status === 502 ||
    status === 503 ||
    status === 504
  );
}

const TRY_AGAIN_MS = 2000;
const LONGEST_AWAY_MS = 2 * 60_000;

/**
 * For what nobody should have to do a second time: asks again while the server is away, for two minutes. It may have lost
 * the answer alone, so each try has the same `requestId`.
 */
export async function untilBack<T>(ask: (requestId: string) => Promise<T>): Promise<T> {
  const requestId = crypto.randomUUID();
  // Not by the clock, which goes on while a laptop sleeps.
  const end = performance.now() + LONGEST_AWAY_MS;
  for (;;) {
    try {
      return await ask(requestId);
    } catch (error) {
      if (!isAway(error) || performance.now() > end) throw error;
      await new Promise((next) => setTimeout(next, TRY_AGAIN_MS));
    }
  }
}
