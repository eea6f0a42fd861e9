export const MINUTE_MS = 60_000;
export const HOUR_MS = 60 * MINUTE_MS;
export const DAY_MS = 24 * HOUR_MS;
/** By then a hand has arrived that was on its way when something came, moved or got another meaning. */
export const HAND_MS = 1000;
