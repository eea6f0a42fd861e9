import { perServer } from '../core/per-server';

/** The time by which deadlines pass and waits end. */
export const swarmClock = perServer(() => ({ now: () => Date.now() }));
