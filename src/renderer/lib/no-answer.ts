/** The server took a request and said nothing. */
export class NoAnswer extends Error {
  constructor() {
    super('The server doesn’t answer.');
  }
}

/** Whether a request failed because the server is away, so that the same may go well later. */
export function isAway(error: unknown): boolean {
  const { status } = Object(error) as { status?: unknown };
  return (
    error instanceof NoAnswer ||
    // The browser's own words for a request that got no answer.
    (error instanceof TypeError && error.message === 'Failed to fetch') ||
    // A proxy's, for the server behind it.
    status === 502 ||
    status === 503 ||
    status === 504
  );
}
