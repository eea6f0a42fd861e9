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
