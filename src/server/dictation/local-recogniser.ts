import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';
import { createInterface } from 'node:readline';
import { BYTES_PER_MS, type Listener, type Speech } from './speech';

const PROGRAM = 'pocketsphinx_continuous';
/** Seen from the program's folder. */
const MODELS = ['../share', '../usr/share'].map((share) => `${share}/pocketsphinx/model/en-us/en-us.lm.bin`);
/** Node's pipes are sockets, which the program can't open as a file; that of `cat` is a real one. */
const PIPELINE = 'cat | "$0" -infile /dev/stdin -logfn /dev/null';
const MAX_BACKLOG = 60_000 * BYTES_PER_MS;

/** The program, if it lies on the search path and has its English model. */
export function findLocalRecogniser(searchPath: string): string | null {
  const folder = searchPath
    .split(delimiter)
    .filter(isAbsolute)
    .find((each) => existsSync(join(each, PROGRAM)) && MODELS.some((model) => existsSync(join(each, model))));
  return folder ? join(folder, PROGRAM) : null;
}

/** One process for the dictation. It prints a line for each phrase, and the last one when its input ends. */
export function listenLocally(program: string, speech: Speech): Listener {
  const child = spawn('/bin/sh', ['-c', PIPELINE, program], { stdio: ['pipe', 'pipe', 'ignore'], detached: true });
  let isFinishing = false;
  let isGone = false;
  // A write to a process that has crashed; its exit reports that.
  child.stdin.on('error', () => {});
  createInterface({ input: child.stdout }).on('line', (line) => line.trim() && speech.final(line.trim()));
  const exited = new Promise<void>((resolve) => {
    const onExit = (code: unknown) => {
      if (!isGone && (code !== 0 || !isFinishing)) {
        isGone = true;
        speech.fail('The server’s speech recogniser stopped unexpectedly.');
      }
      isGone = true;
      resolve();
    };
    child.once('error', onExit).once('close', onExit);
  });

  return {
    hear(samples) {
      if (child.stdin.writableLength > MAX_BACKLOG) speech.fail('The server’s speech recogniser can’t keep up.');
      else child.stdin.write(samples);
    },
    finish() {
      isFinishing = true;
      child.stdin.end();
      return exited;
    },
    close() {
      child.stdin.destroy();
      if (isGone || child.pid === undefined) return;
      isGone = true;
      try {
        process.kill(-child.pid, 'SIGKILL');
      } catch {
        // The group has just ended by itself.
      }
    },
  };
}
