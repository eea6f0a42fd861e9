/** The console's own functions. A process loads this once, also where it runs several test files. */
export const { debug, info, log, warn, error } = console;
