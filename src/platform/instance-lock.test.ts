import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import Database from 'better-sqlite3';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { lockInstance } from './instance-lock';

let folder: string;
const children: ChildProcess[] = [];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'nuvra-lock-'));
});

afterEach(() => {
  vi.unstubAllEnvs();
  for (const child of children.splice(0)) child.kill('SIGKILL');
  rmSync(folder, { recursive: true, force: true });
});

/** Another start of the application. It says whether it got the lock, then what command lines it was handed. */
function start(argument: string): { child: ChildProcess; nextLine(): Promise<string> } {
  const program = `
    import { lockInstance } from ${JSON.stringify(resolve(import.meta.dirname, 'instance-lock.ts'))};
    const lock = await lockInstance(${JSON.stringify(folder)}, [${JSON.stringify(argument)}], (argv) => console.log(argv[0]));
    console.log(lock ? 'first' : 'second');
    if (lock) setInterval(() => {}, 1000);`;
  const child = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', program], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  children.push(child);
  const lines: string[] = [];
  const waiting: ((line: string) => void)[] = [];
  child.stdout.setEncoding('utf8').on('data', (text: string) => {
    lines.push(...text.trim().split('\n'));
    while (lines.length && waiting.length) waiting.shift()!(lines.shift()!);
  });
  return {
    child,
    nextLine: () => (lines.length ? Promise.resolve(lines.shift()!) : new Promise((take) => waiting.push(take))),
  };
}

test('of several starts at once one gets the lock and the command lines of the others', async () => {
  const starts = ['a', 'b', 'c', 'd'].map((name) => ({ name, ...start(name) }));
  const handed: string[] = [];
  const outcome = await Promise.all(
    starts.map(async ({ name, nextLine }) => {
      let line = await nextLine();
      // Another one may have been quicker than the owner's own word.
      while (line !== 'first' && line !== 'second') {
        handed.push(line);
        line = await nextLine();
      }
      return { name, line, nextLine };
    }),
  );
  const owner = outcome.find(({ line }) => line === 'first')!;
  expect(outcome.filter(({ line }) => line === 'first')).toHaveLength(1);
  while (handed.length < 3) handed.push(await owner.nextLine());
  expect(handed.sort()).toEqual(['a', 'b', 'c', 'd'].filter((name) => name !== owner.name));
});

test('a killed instance leaves nothing in the way of the next one', async () => {
  const killed = start('killed');
  expect(await killed.nextLine()).toBe('first');
  killed.child.kill('SIGKILL');
  await once(killed.child, 'exit');
  const lock = await lockInstance(folder, [], () => {});
  expect(lock).not.toBeNull();
  lock?.release();
});

test('a start during the end of the running instance waits for it and takes over', async () => {
  const handed: string[][] = [];
  const ending = await lockInstance(folder, [], (argv) => handed.push(argv));
  ending!.stopListening();
  const next = lockInstance(folder, ['nuvra://auth'], () => {});
  setTimeout(() => ending!.release(), 300);
  const lock = await next;
  expect(lock).not.toBeNull();
  expect(handed).toEqual([]);
  lock?.release();
});

test.each([
  ['restarts', 'restart', true],
  ['stays', '', false],
])('an instance from before is told of the newer version, and %s', async (_what, answer, takesOver) => {
  const database = new Database(join(folder, 'instance.lock'));
  database.exec('BEGIN EXCLUSIVE');
  const before = createServer((socket) => {
    socket.write('taken');
    socket.once('data', (text) => {
      if (answer) database.close();
      socket.end(String(text).endsWith('"--new-version"]\n') ? answer : '');
    });
  });
  await once(before.listen(join(folder, 'instance.sock')), 'listening');
  const lock = await lockInstance(folder, ['node'], () => {});
  expect(lock !== null).toBe(takesOver);
  lock?.release();
  before.close();
  database.close();
});

test('a folder with a long name is locked as well', async () => {
  vi.stubEnv('TMPDIR', folder);
  const deep = join(folder, 'x'.repeat(100));
  const handed: string[][] = [];
  const lock = await lockInstance(deep, [], (argv) => handed.push(argv));
  expect(await lockInstance(deep, ['--again'], () => {})).toBeNull();
  expect(handed).toEqual([['--again']]);
  lock?.release();
});

test('the folder is closed to other people, and one that can not be used is named', async () => {
  const own = join(folder, 'own');
  const lock = await lockInstance(own, [], () => {});
  expect(statSync(own).mode & 0o077).toBe(0);
  lock!.release();
  writeFileSync(join(folder, 'file'), '');
  await expect(lockInstance(join(folder, 'file', 'x'), [], () => {})).rejects.toThrow('where it may not write');
});
