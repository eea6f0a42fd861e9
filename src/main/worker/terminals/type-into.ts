import { writeSync } from 'node:fs';
import type { ReadStream } from 'node:tty';
import type { IPty } from '@lydell/node-pty';

/** How soon a program is tried again that hasn't read yet what was typed before, at first and after a while. */
const RETRY_MS = { first: 2, last: 250 };

/**
 * Types into a shell as fast as its programs read. The shell's own `write` waits for them and lets nothing else of this
 * process happen: for good, if they wait in turn for their output to be read, as after a long paste.
 */
export function typeInto(shell: IPty): (data: string) => void {
  if (process.platform === 'win32') return (data) => shell.write(data);
  const { fd, _socket: stream } = shell as unknown as { fd: number; _socket: ReadStream };
  const waiting: Buffer[] = [];
  let timer: NodeJS.Timeout | null = null;
  let retryMs = RETRY_MS.first;
  const write = () => {
    timer = null;
    try {
      // Once the stream is closed the system gives its number to another file.
      while (waiting[0] && !stream.destroyed) {
        const rest = waiting[0].subarray(writeSync(fd, waiting[0]));
        if (rest.length > 0) waiting[0] = rest;
        else waiting.shift();
        retryMs = RETRY_MS.first;
      }
    } catch (error) {
      // Any other failure means that the shell has ended.
      if ((error as NodeJS.ErrnoException).code !== 'EAGAIN') return;
      timer = setTimeout(write, retryMs);
      retryMs = Math.min(2 * retryMs, RETRY_MS.last);
    }
  };
  return (data) => {
    waiting.push(Buffer.from(data));
    if (!timer) write();
  };
}
