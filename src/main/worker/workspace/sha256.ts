import { subtle } from 'node:crypto';

/** In hex. Worked out on the thread pool: a large file would hold up the event loop. */
export const sha256 = async (bytes: Buffer): Promise<string> =>
  Buffer.from(await subtle.digest('SHA-256', bytes as Buffer<ArrayBuffer>)).toString('hex');
