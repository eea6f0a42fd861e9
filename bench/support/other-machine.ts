import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { callAsPerson, type OpenApp } from '../../e2e/agent-app';

const PROGRAM = fileURLToPath(new URL('../../dist/newest/cli/nuvra.js', import.meta.url));

export type OtherMachine = Awaited<ReturnType<typeof startOtherMachine>>;

/** A further machine of the person: the worker as a program of its own, whose `claude` runs that script. */
export async function startOtherMachine(app: OpenApp, serverUrl: string, claude = 'exit 1') {
  const home = join(app.home, 'other-machine');
  mkdirSync(join(home, 'bin'), { recursive: true });
  writeFileSync(join(home, '.profile'), `PATH="${join(home, 'bin')}:$PATH"\n`);
  const script = `#!/bin/sh\ncase "$*" in *--version | *--help) echo 2.1.358; exit ;; esac\n${claude}\n`;
  writeFileSync(join(home, 'bin', 'claude'), script, { mode: 0o755 });
  const env = { ...process.env, HOME: home, XDG_CONFIG_HOME: join(home, '.config'), SHELL: '/bin/sh' };
  const run = (...args: string[]) =>
    spawn(process.execPath, [PROGRAM, ...args], { cwd: home, env, stdio: ['ignore', 'ignore', 'inherit'] });

  const asked = { kind: 'personal', name: 'Other', keyPolicy: 'machine', maxUses: 1 };
  const { commands } = await callAsPerson(app, 'POST', '/machines/tokens', asked);
  const token = /--token '?([^\s']+)/.exec(JSON.stringify(commands))![1]!;
  await once(run('connect', '--token', token, '--server', serverUrl), 'exit');
  const worker = run('start');
  for (;;) {
    const { machines } = await callAsPerson(app, 'GET', '/machines');
    const machine = machines.find((each: { name: string; online: boolean }) => each.name === 'Other' && each.online);
    if (machine) return { id: machine.id as string, home, pid: worker.pid!, stop: () => worker.kill() };
    await new Promise((next) => setTimeout(next, 100));
  }
}
