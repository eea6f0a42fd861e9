/** A wait that succeeds costs nothing, so there is one patience, and it is enough for a very busy computer. */
export const WAIT_MS = 90_000;

/** For a whole test or hook. */
export const TEST_MS = 300_000;
