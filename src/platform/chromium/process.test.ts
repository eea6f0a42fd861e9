import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { resolve } from 'node:path';
import { createInterface } from 'node:readline';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Bench, setUpShell, windowAt } from '../testing/shell';

let bench: Bench;
const children: ChildProcess[] = [];

beforeAll(async () => {
  bench = await setUpShell();
});

afterAll(() => {
  for (const child of children) child.kill('SIGKILL');
  bench.remove();
});

/** Starts a whole application of one window that tells what happens to it. */
function start(...args: string[]) {
  const program = `
    import { createShell } from ${JSON.stringify(resolve(import.meta.dirname, 'shell.ts'))};
    const shell = createShell(${JSON.stringify(bench.options)});
    if (!(await shell.requestLock())) process.exit();
    shell.on('second-instance', (argv) => console.log('handed', argv.at(-1)));
    shell.on('before-quit', async () => {
      await new Promise((done) => setTimeout(done, 100));
      console.log('saved with', shell.windows().length);
    });
    process.on('SIGTERM', () => shell.quit());
    await shell.start();
    shell.handle({}, { 'window:active-path': (from, path) => console.log('page at', path) });
    shell.openWindow(${JSON.stringify(windowAt('/home'))});`;
  const child = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', program, ...args], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  children.push(child);
  const lines: string[] = [];
  createInterface({ input: child.stdout }).on('line', (line) => lines.push(line));
  return { child, lines };
}

const browserProcesses = () => spawnSync('pgrep', ['-f', `user-data-dir=${bench.options.userData}`]).stdout.toString();

test('a second start hands over its command line; a quit in order leaves nothing running', async () => {
  const first = start();
  await vi.waitFor(() => expect(first.lines).toEqual(['page at /home']));
  const second = start('nuvra://auth?code=1');
  expect(await once(second.child, 'exit')).toEqual([0, null]);
  expect(second.lines).toEqual([]);
  await vi.waitFor(() => expect(first.lines.at(-1)).toBe('handed nuvra://auth?code=1'));
  first.child.kill('SIGTERM');
  expect(await once(first.child, 'exit')).toEqual([0, null]);
  await expect.poll(() => first.lines.at(-1)).toBe('saved with 1');
  await expect.poll(browserProcesses).toBe('');
});

test('a killed application takes its browser along, and the next start finds the way free', async () => {
  const killed = start();
  await vi.waitFor(() => expect(killed.lines).toEqual(['page at /home']));
  killed.child.kill('SIGKILL');
  const next = start();
  await vi.waitFor(() => expect(next.lines).toEqual(['page at /home']));
  next.child.kill('SIGKILL');
  await vi.waitFor(() => expect(browserProcesses()).toBe(''));
});
