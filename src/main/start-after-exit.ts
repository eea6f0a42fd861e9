import { spawn } from 'node:child_process';

/** Starts the application again when this process has ended: by then the browser's profile and the lock are free. */
export function startAfterExit([program, ...args]: string[]): void {
  process.once('exit', () => spawn(program!, args, { detached: true, windowsHide: true, stdio: 'ignore' }));
}
