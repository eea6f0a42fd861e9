/** The installer and the built `nuvra` command, as a server hands them out. */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import type { MachineSetupGrant } from '../src/common/api/machines';
import type { Machine } from '../src/common/workspaces';
import { configFromEnv } from '../src/server/core/config';
import { startTestServer, type TestPerson, type TestServer } from '../src/server/testing/server';
import { type BareMachine, createBareMachine, locate } from '../test/bare-machine';

const CREDENTIAL = '.config/plove/machine.json';

let server: TestServer;
let owner: TestPerson;
let vm: BareMachine;
let installer: string;

beforeAll(async () => {
  server = await startTestServer({ config: { cliDir: configFromEnv({}).cliDir } });
  owner = await server.person('Owner');
  installer = await (await fetch(`${server.url}/install.sh`)).text();
});
afterAll(() => server.close());
beforeEach(async () => {
  vm = await createBareMachine();
  vm.write('install.sh', installer);
  vm.write('.profile', '');
});
afterEach(() => vm.remove());

async function grant(name: string, maxUses = 1) {
  const request = { kind: 'personal', keyPolicy: 'machine', name, maxUses };
  const { commands } = (await owner.call<MachineSetupGrant>('POST', '/machines/tokens', request)).body;
  return { ...commands, token: commands.script.match(/--token (\S+)/)![1]! };
}
const listed = async (name: string) =>
  (await owner.call<{ machines: Machine[] }>('GET', '/machines')).body.machines.find((each) => each.name === name);
const isOnline = async (name: string) => (await listed(name))?.online;
const ends = (status: number, text: string) => ({ status, output: expect.stringContaining(text) });

/** The table is about the script's own decisions, for which npm and `nuvra` only need to say how they were called. */
const QUICK = {
  npm: 'if [ "$1" = prefix ]; then echo "$HOME/prefix"; fi',
  nuvra: 'printf "[%s]" "$@"; echo',
};
/** As after `npm config set prefix`, whose folder is on no PATH yet. */
const OWN_PREFIX = {
  nuvra: null,
  npm: `if [ "$1" = prefix ]; then echo "$HOME/own"; else
    mkdir -p ~/own/bin && printf '#!/bin/sh\\necho "called: $*"' > ~/own/bin/nuvra && chmod +x ~/own/bin/nuvra
  fi`,
};
const NOT_ROOT = { id: 'if [ "$1" = -u ]; then echo 1000; else echo builder; fi' };

interface Case {
  flags: string;
  programs?: Record<string, string | null>;
  status: number;
  says: string[];
  never?: string;
}

// biome-ignore format: one case a line
test.for<Case>([
  { flags: '--help', status: 0, says: ['/install.sh | sh -s -- --token', '--no-service    connect but'], never: '==>' },
  { flags: '--fast', status: 1, says: ['unknown option: --fast'], never: '==>' },
  { flags: '--token', status: 1, says: ['--token needs a value'], never: '==>' },
  { flags: '', programs: { uname: 'echo MINGW64' }, status: 1, says: ['On Windows, use the Nuvra app'], never: 'PATH' },
  { flags: '', programs: { git: null, dnf: '' }, status: 1, says: ['git is required.', 'sudo dnf install'] },
  { flags: '', programs: { npm: null, uname: 'echo Darwin' }, status: 1, says: ['20 or newer is required', 'brew'] },
  { flags: '', programs: { node: 'echo v18.2.0', 'apt-get': '' }, status: 1, says: ['v18.2.0 is too old', 'setup_22.x'] },
  { flags: '--agents=', status: 1, says: ['--token is required.'], never: 'agent CLIs' },
  { flags: '--no-agents', programs: { nuvra: null }, status: 1, says: ["nuvra isn't on PATH after install."] },
  { flags: '--no-agents --token abc', programs: OWN_PREFIX, status: 0, says: ['/own/bin', 'called: connect', 'Done'] },
  { flags: '--no-agents', programs: { curl: 'exit 7' }, status: 1, says: ["Couldn't download http://"] },
  { flags: '--no-agents', programs: { curl: 'echo other > "$3"' }, status: 1, says: ['its checksum'], never: 'Connecting' },
  { flags: '--no-agents', programs: { ...NOT_ROOT, npm: 'echo /dev/null/usr' }, status: 1, says: ["sudo isn't available"] },
  {
    flags: '--agents cursor --no-agents --token nst_abcdefgh --server=http://a.test --name "it\'s $(a) *" --no-service',
    status: 0,
    says: ['token nst_abc…', "[connect][--token][nst_abcdefgh][--server][http://a.test][--name][it's", 'Skipped the service', 'Done'],
    never: 'agent CLIs',
  },
  {
    flags: '--no-agents --agents "claude-code, *" --token=abc',
    programs: { id: 'echo 0', loginctl: '' },
    status: 0,
    says: ['Claude Code install failed (continuing)', "Skipping unknown agent '*'", 'token abc…', '[service][install]', 'Linger on'],
  },
  {
    flags: '--no-agents --token abc',
    programs: { ...NOT_ROOT, npm: '[ "$1" = prefix ] && echo /dev/null/usr', sudo: '[ "$1" = npm ]', loginctl: '' },
    status: 0,
    says: ['by builder; using sudo', "Terminal support couldn't be installed", '  sudo loginctl enable-linger builder'],
  },
])('installer $flags says $says.0', async ({ flags, programs, status, says, never }) => {
  for (const [name, script] of Object.entries({ ...QUICK, ...programs })) vm.standIn(name, script);
  const result = await vm.run(`sh install.sh ${flags}`);
  for (const text of says) expect(result).toEqual(ends(status, text));
  if (never) expect(result.output).not.toContain(never);
});

test('a download that was cut runs nothing, be it ours or a vendor’s', async () => {
  vm.write('cut.sh', installer.slice(0, installer.lastIndexOf('"$@"')));
  await vm.run('sh -s -- --token abc < cut.sh');
  expect(vm.has('.bashrc')).toBe(false);

  for (const [name, script] of Object.entries(QUICK)) vm.standIn(name, script);
  vm.write('vendors/claude.ai.cut', 'touch ~/half');
  vm.write('vendors/cursor.com', 'cat > ~/input; ln -s "$(command -v env)" ~/.local/bin/agent');
  const { output } = await vm.run('{ cat install.sh; sleep 1; echo "# more"; } | sh -s -- --token abc');
  expect(output).toContain('Claude Code install failed (continuing)');
  expect(output).not.toContain('Cursor CLI install failed');
  expect([vm.has('half'), vm.read('input'), vm.has('.local/bin/cursor')]).toEqual([false, '', true]);
});

test('installing again updates and restarts; a refused token leaves the credential', async () => {
  const { script, token } = await grant('again');
  const first = await vm.run(`curl -fsSL ${server.url}/install.sh | sh -s -- --token ${token} --no-agents`);
  expect(first).toEqual(ends(0, 'Worker:  running'));
  expect(first.output).not.toContain(token);
  expect(statSync(join(vm.home, CREDENTIAL)).mode & 0o777).toBe(0o600);
  const files = () => ['.bashrc', '.profile', CREDENTIAL].map(vm.read);
  const [before, pid] = [files(), vm.read('service.pid')];

  expect(await vm.run(`${script} --no-agents`)).toEqual(ends(1, 'expired or was used up'));
  expect(await vm.run('nuvra connect --token abc --server http://127.0.0.1:1')).toEqual(ends(1, "can't be reached"));
  expect(await vm.run('sh install.sh --no-agents')).toEqual(ends(0, 'Already connected.'));
  expect([files(), vm.has('.zshrc')]).toEqual([before, false]);
  expect(vm.read('service.pid')).not.toBe(pid);
  await expect.poll(() => isOnline('again')).toBe(true);
  expect(await vm.run('nuvra start')).toEqual(ends(1, 'already running'));
  expect(await vm.run('nuvra service logs')).toEqual(ends(0, 'Connected to server'));

  const terminals = 'cd .local/share/nuvra/worker && node -p "typeof require(\'@lydell/node-pty\').spawn"';
  expect(await vm.run(terminals)).toEqual(ends(0, 'function'));
  await vm.run('npm update -g --no-audit');
  expect([...vm.askedOfRegistry].filter((name) => !/^(npm|@lydell\/node-pty(-\w+-\w+)?)$/.test(name))).toEqual([]);

  expect(await vm.run('nuvra service uninstall')).toEqual(ends(0, 'Removed the service'));
  await expect.poll(vm.processes).toEqual([]);
});

test('without systemd the worker runs as a daemon, also after it was killed; a fleet is numbered', async () => {
  const { script, token } = await grant('fleet', 2);
  vm.standIn('systemctl', null);
  expect(await vm.run(`${script} --no-agents`)).toEqual(ends(1, "systemd doesn't run for this user"));
  const { output } = await vm.run('nuvra start --daemon');
  await expect.poll(() => isOnline('fleet')).toBe(true);
  process.kill(Number(output.match(/kill (\d+)/)![1]), 'SIGKILL');
  await expect.poll(() => isOnline('fleet')).toBe(false);
  expect(await vm.run('nuvra start --daemon')).toEqual(ends(0, 'runs in the background'));
  await expect.poll(() => isOnline('fleet')).toBe(true);

  expect(await vm.run(`nuvra connect --token ${token}`)).toEqual(
    ends(0, 'as fleet 2.\nUntil now this was another machine'),
  );
  expect(await vm.run(`nuvra connect --token ${token}`)).toEqual(ends(1, 'used up'));
  // The running worker is still the first machine's, and the stored credential the second's.
  await owner.call('DELETE', `/machines/${(await listed('fleet'))!.id}`);
  await expect.poll(vm.processes).toEqual([]);
  expect(vm.has(CREDENTIAL)).toBe(true);
});

test('the manual steps lead to the same machine', async () => {
  const { manual } = await grant('by hand; $(touch named)');
  vm.standIn('sudo', '');
  vm.write('vendors/opencode.ai', 'touch ~/opencode');
  expect(await vm.run(manual.map(({ command }) => command).join('\n'))).toEqual(ends(0, 'Installed the service'));
  await expect.poll(() => isOnline('by hand; $(touch named)')).toBe(true);
  expect([vm.has('opencode'), vm.has('named')]).toEqual([true, false]);
  expect(vm.read('.profile')).toContain('export PATH="$HOME/.local/bin:');
});

test('the container’s script installs once, and doesn’t bring a revoked machine back', async () => {
  const { docker } = await grant('container', 5);
  vm.standIn('docker', `while [ "$1" != sh ]; do shift; done; shift; exec ${locate('sh')} "$@"`);
  const running = vm.run(docker);
  await expect.poll(() => isOnline('container')).toBe(true);
  await owner.call('DELETE', `/machines/${(await listed('container'))!.id}`);
  expect(await running).toEqual(ends(78, 'This machine was removed from Nuvra.'));
  expect(await vm.run(docker)).toEqual(ends(78, "This machine isn't connected."));
});
