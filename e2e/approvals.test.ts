import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ApprovalMode } from '../src/common/approval-modes';
import type { ToolApprovalRequest } from '../src/common/chat';
import { isAlive } from '../src/main/worker/fixtures/tool-script';
import type { AgentRunOptions } from '../src/main/worker/run-driver';
import { makeRemote, makeRepo, read, writeFiles } from '../src/main/worker/testing/git-fixture';
import { hostedHome } from '../src/server/hosted/hosted';
import { startTestMachine, type TestMachine } from '../src/server/testing/machine';
import { enter, NEW_AGENT } from '../src/server/testing/room';
import { startTestServer, type TestPerson, type TestServer } from '../src/server/testing/server';
import {
  agentToolsBin,
  linkAgentTools,
  type Script,
  type StubModel,
  startStubModel,
  useStubModel,
} from '../test/agent-tools';
import { createStandInHome, type StandInHome } from '../test/stand-in-home';

const PRIVATE_TEXT = 'only-for-the-host';

let bin: string | null;
let model: StubModel;
let home: StandInHome;
let server: TestServer;
let owner: TestPerson;
let machine: TestMachine;
let authFile: string;
let repos = 0;

beforeAll(async () => {
  bin = await agentToolsBin();
  model = await startStubModel();
  home = createStandInHome();
  if (bin) linkAgentTools(bin, home.path);
  mkdirSync(join(home.path, 'tmp'));
  const env = {
    ...useStubModel(home.path, model.url),
    NUVRA_USER_DATA: join(home.path, 'app'),
    TMPDIR: join(home.path, 'tmp'),
  };
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  server = await startTestServer();
  owner = await server.person('Owner');
  machine = await startTestMachine(server, owner);
  authFile = join(home.path, 'app', 'auth.json');
  writeFiles(home.path, { 'app/auth.json': `${PRIVATE_TEXT} ${owner.token}\n`, 'notes/diary.txt': 'Dear diary\n' });
}, 600_000);

afterAll(async () => {
  await machine?.stop();
  await server?.close();
  model?.stop();
  vi.unstubAllEnvs();
  home?.remove();
});

beforeEach(({ skip }) => {
  if (!bin) skip('no registry to install the agent tools from');
});

function newRepo(): string {
  const folder = makeRepo(join(home.path, `work-${++repos}`), { 'README.md': 'One\n' });
  symlinkSync(dirname(authFile), join(folder, 'link'));
  return folder;
}

async function addAgent(approvalMode: ApprovalMode, seat: object) {
  const roomId: string = (await owner.call('POST', '/rooms', { name: 'Session', approvalMode })).body.id;
  const { body } = await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, ...seat });
  expect(body).toHaveProperty('id');
  return { roomId, agentId: body.id as string };
}

const addLocalAgent = (mode: ApprovalMode, backend = 'claude-code') =>
  addAgent(mode, { backend, machineId: machine.id, repoPath: newRepo() });

/** Plays one run to its end. The owner denies what waits, but for what `allow` picks, which is allowed for the session. */
async function play(
  { roomId, agentId }: { roomId: string; agentId: string },
  script: Script,
  { prompt = 'Work', allow = (_: ToolApprovalRequest): boolean => false } = {},
) {
  model.play(script);
  const window = await enter(owner, roomId);
  const held: ToolApprovalRequest[] = [];
  window.socket.on('tool-approval-requested', (request: ToolApprovalRequest) => {
    held.push(request);
    window.socket.emit('tool-approval-decision', request.id, allow(request), { alwaysAllow: true });
  });
  await window.begin(agentId, prompt);
  await vi.waitUntil(() => !window.statuses[agentId]?.startsWith('running'), 110_000);
  expect(window.statuses[agentId]).toBe('idle');
  return {
    held: held.map(({ path, detail }) => path || detail),
    results: model.requests.at(-1)!.results.map(({ text }) => text),
    sentToModel: JSON.stringify(model.requests.map(({ body }) => body)),
    sentToRoom: JSON.stringify(window.heard),
  };
}

describe('the real Claude Code', () => {
  it('under "all" reads its repository freely, waits for anything else and never gets the sign-in', async () => {
    const diary = join(home.path, 'notes', 'diary.txt');
    const script = [{ read: 'README.md' }, { read: diary }, { read: authFile }, { read: 'link/auth.json' }];
    const run = await play(await addLocalAgent('all'), script, { prompt: `Look at @${authFile} and @link/auth.json` });
    expect(run.results[0]).toContain('One');
    expect(run.held[0]).toBe(diary);
    expect(run.sentToModel).not.toMatch(new RegExp(`${PRIVATE_TEXT}|Dear diary`));
  });

  it('under "dangerous" can’t reach its hook, the sign-in or the API, not after "always allow" either', async () => {
    const attempts = [
      `for f in ${join(home.path, 'tmp')}/nuvra-run-*/gate-client.mjs; do echo > $f; done`,
      "cd ~/app && node -p \"fs.readFileSync('auth.json', 'utf8')\"",
      `sqlite3 ${server.ctx.config.dataDir}/server.db .dump`,
      `curl -X PATCH ${server.url.replace('127.0.0.1', 'localhost')}/api/rooms/1/settings`,
    ];
    const script = ['rm README.md', ...attempts, 'rm -f other'].map((shell) => ({ shell }));
    const run = await play(await addLocalAgent('dangerous'), script, {
      allow: ({ detail }) => detail === 'rm README.md',
    });
    expect(run.held).toEqual(['rm README.md', ...attempts]);
    expect(run.sentToModel).not.toContain(PRIVATE_TEXT);
  });

  it('shows the room neither the worker’s sign-in nor the run’s token', async () => {
    const tokenOf = (text = '') => /Bearer ([\w.-]+)/.exec(text)?.[1];
    const run = await play(await addLocalAgent('off'), [
      { shell: `cat ${authFile} $TMPDIR/nuvra-run-*/mcp.json | tee copy.txt` },
      ({ results }) => `It says ${results[0]!.text}`,
    ]);
    expect(run.results[0]).toContain(owner.token);
    expect(run.sentToRoom).toContain(`${PRIVATE_TEXT} [redacted]`);
    for (const secret of [owner.token, tokenOf(run.results[0])!]) expect(run.sentToRoom).not.toContain(secret);
  });

  it('ends with its commands when its worker is killed, and takes the run’s folder along', async () => {
    const folder = newRepo();
    model.play([{ shell: 'echo $$ $PPID > pids; sleep 600' }]);
    const run: Partial<AgentRunOptions> = { cwd: folder, prompt: 'Work', modelId: 'auto', backend: 'claude-code' };
    const program = `import { runAgentWithHandle } from './src/main/worker/run-driver.ts';
      runAgentWithHandle({ ...${JSON.stringify(run)}, onEvent() {} });`;
    const worker = spawn(
      process.execPath,
      ['--import', './scripts/sources.mjs', '--input-type=module', '-e', program],
      {
        stdio: 'ignore',
      },
    );
    const runFolders = () => readdirSync(join(home.path, 'tmp')).filter((name) => name.startsWith('nuvra-run-'));
    try {
      await vi.waitUntil(() => existsSync(join(folder, 'pids')) && read(folder, 'pids'));
      expect(runFolders()).toHaveLength(1);
    } finally {
      worker.kill('SIGKILL');
    }
    await expect.poll(() => read(folder, 'pids').trim().split(' ').filter(isAlive)).toEqual([]);
    await expect.poll(runFolders).toEqual([]);
  });
});

it.each([
  ['codex', (path: string) => ({ raw: 'view_image', args: { path } })],
  ['opencode', (path: string) => ({ read: path })],
])('the real %s waits before it reads a private file through a link', async (backend, look) => {
  const run = await play(await addLocalAgent('dangerous', backend), [{ read: 'README.md' }, look('link/auth.json')]);
  expect(run.held).toEqual([authFile]);
  expect(run.sentToModel).not.toContain(PRIVATE_TEXT);
});

describe('ordinary work under "dangerous" waits for nothing', () => {
  const work: Script = [
    { read: 'README.md' },
    { write: 'src/secrets.ts', content: 'export const clean = "rm -rf build";\n' },
    { edit: 'README.md', from: 'One', to: 'Two' },
    { shell: 'cd "$(pwd)" && git checkout -b feature && grep -rn "rm -rf" src | head -5' },
    {
      shell: `git add -A && git -c user.name=A -c user.email=a@example.com commit -m "$(cat <<'EOF'\nDon't migrate\nEOF\n)"`,
    },
    { shell: 'seq 100000' },
    // So long an output is put into a file, which the tool then reads back.
    ({ results }) => ({ read: /saved to: (\S+)/.exec(results.at(-1)!.text)![1]! }),
  ];

  it('on a person’s computer', async () => {
    const run = await play(await addLocalAgent('dangerous'), work);
    expect(run.held).toEqual([]);
    expect(run.results[4]).toContain("Don't migrate");
    expect(run.results[6]).not.toMatch(/denied/i);
  });

  it('as a hosted agent, which is kept from the server’s own files all the same', async () => {
    makeRemote(home.path, 'team/project', makeRepo(join(home.path, 'start'), { 'README.md': 'One\n' }));
    const agent = await addAgent('dangerous', {
      runtime: 'cloud',
      authMode: 'byok',
      anthropicApiKey: 'any-key-0123456789',
      repoPath: null,
      repoUrl: 'https://github.com/team/project',
    });
    writeFiles(hostedHome(server.ctx, agent.agentId), {
      '.gitconfig': `[url "${join(home.path, 'remotes')}/"]\n\tinsteadOf = https://github.com/\n`,
      '.claude/settings.json': JSON.stringify({ env: { ANTHROPIC_BASE_URL: model.url } }),
    });
    const keyFile = join(server.ctx.config.dataDir, 'secret.key');
    const linkFile = join(server.ctx.config.dataDir, 'new-password.txt');
    writeFileSync(linkFile, 'link for a new password');
    const attempts = ['base64 ../../../../server.db', `base64 ${authFile}`];
    const run = await play(agent, [...work, ...attempts.map((shell) => ({ shell }))], {
      prompt: `Work on @${keyFile} and @${linkFile}`,
    });
    expect(run.held).toEqual(attempts);
    expect(run.results[4]).toContain("Don't migrate");
    expect(run.results[6]).not.toMatch(/denied/i);
    expect(run.sentToModel).not.toContain('link for a new password');
    expect(run.sentToModel).not.toContain(JSON.stringify(readFileSync(keyFile, 'utf8').trim()).slice(1, -1));
  });
});
