import { execFile } from 'node:child_process';

/** Runs one of the system's own tools to its end. */
export function runCommand(program: string, args: string[], timeout = 15_000): Promise<void> {
  return new Promise((done, fail) => {
    execFile(program, args, { timeout, windowsHide: true }, (error) => (error ? fail(error) : done()));
  });
}
