import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { AgentBackendKind } from '../src/common/worker';
import { makeRemote, makeRepo } from '../src/main/worker/testing/git-fixture';
import { hostedHome } from '../src/server/hosted/hosted';
import { startTestMachine, type TestMachine } from '../src/server/testing/machine';
import { enter, type TestWindow } from '../src/server/testing/room';
import { startTestServer, type TestPerson, type TestServer } from '../src/server/testing/server';
import { agentToolsBin, linkAgentTools, startStubModel, useStubModel } from '../test/agent-tools';
import { createStandInHome, type StandInHome } from '../test/stand-in-home';

const AGENT = { label: 'Bolt', modelId: 'auto', planMode: false, seedContext: false };

let bin: string | null;
let model: Awaited<ReturnType<typeof startStubModel>>;
let home: StandInHome;
let server: TestServer;
let owner: TestPerson;
let machine: TestMachine | undefined;
let roomId: string;
let gitconfig: string;

beforeAll(async () => {
  bin = await agentToolsBin();
  model = await startStubModel();
}, 600_000);
afterAll(() => model?.stop());

beforeEach(async ({ skip }) => {
  if (!bin) skip('no registry to install the agent tools from');
  home = createStandInHome();
  linkAgentTools(bin!, home.path);
  const env = useStubModel(home.path, model.url);
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  gitconfig = `[user]
	name = Owner
	email = owner@example.com
[url "file://${home.path}/remotes/"]
	insteadOf = https://github.com/
`;
  writeFileSync(join(home.path, '.gitconfig'), gitconfig);
  server = await startTestServer();
  owner = await server.person('Owner');
  roomId = (await owner.call('POST', '/rooms', { name: 'Session', approvalMode: 'all' })).body.id;
});
afterEach(async () => {
  await machine?.stop();
  machine = undefined;
  await server?.close();
  vi.unstubAllEnvs();
  home?.remove();
});

/** Says yes to everything that waits, and notes what it was. */
function approveAll(window: TestWindow): string[] {
  const asked: string[] = [];
  window.socket.on('tool-approval-requested', ({ id, toolName }) => {
    asked.push(toolName);
    window.socket.emit('tool-approval-decision', id, true, null);
  });
  return asked;
}

/** Gives the agent its work and waits until it is done with it. */
async function instruct(window: TestWindow, agentId: string): Promise<void> {
  await window.begin(agentId, 'Write a greeting file');
  await vi.waitFor(() => expect(window.statuses[agentId]).toMatch(/^(idle|error)/));
}

const replies = (window: TestWindow) =>
  window.messages
    .filter(({ role, content }) => role === 'assistant' && content)
    .map(({ content }) => content.split('\n')[0]);

describe.each<AgentBackendKind>(['claude-code', 'codex', 'opencode'])('%s on a person’s computer', (backend) => {
  it('works in the room, and waits for its people before each command and edit', async () => {
    const folder = makeRepo(join(home.path, 'project'), { 'README.md': 'One\n' });
    machine = await startTestMachine(server, owner);
    const seat = { ...AGENT, backend, runtime: 'local', authMode: 'cli', machineId: machine.id, repoPath: folder };
    const agentId = (await owner.call('POST', `/rooms/${roomId}/agents`, seat)).body.id;
    const window = await enter(owner, roomId);
    const asked = approveAll(window);
    window.socket.emit('request-diff', agentId);
    await instruct(window, agentId);

    expect(readFileSync(join(folder, 'hello.txt'), 'utf8')).toBe('good morning world\nsecond line\n');
    expect(asked).toHaveLength(3);
    expect(replies(window)).toEqual([
      'I will look at the folder first.',
      'Now I write the file.',
      ...(backend === 'codex' ? [] : ['And I change the greeting.']),
      'Done. I wrote **hello.txt** and changed its greeting.',
    ]);
    const calls = window.messages.filter(({ role }) => role === 'tool');
    expect(calls.map(({ status }) => status)).toEqual(['done', 'done', 'done']);
    expect(calls.at(-1)!.diffPatch).toContain('+good morning world');
    await vi.waitFor(() => expect(window.last('diff-update')).toContain('+good morning world'));
    expect(window.agents[0]).toMatchObject({
      sessionId: expect.any(String),
      usage: { outputTokens: expect.any(Number) },
    });
  });
});

describe('an agent that the server runs itself', () => {
  it('clones its repository, works in a home of its own and knows none of the server’s secrets', async () => {
    makeRemote(home.path, 'team/project', makeRepo(join(home.path, 'start'), { 'README.md': 'One\n' }));
    vi.stubEnv('NUVRA_SMTP_URL', 'smtp://secret@example.com');
    const seat = {
      ...AGENT,
      backend: 'claude-code',
      runtime: 'cloud',
      authMode: 'byok',
      anthropicApiKey: 'any-key-0123456789',
    };
    const { id: agentId } = (
      await owner.call('POST', `/rooms/${roomId}/agents`, { ...seat, repoUrl: 'https://github.com/team/project' })
    ).body;
    const agentHome = hostedHome(server.ctx, agentId);
    mkdirSync(join(agentHome, '.claude'), { recursive: true });
    writeFileSync(join(agentHome, '.gitconfig'), gitconfig);
    writeFileSync(
      join(agentHome, '.claude', 'settings.json'),
      JSON.stringify({ env: { ANTHROPIC_BASE_URL: model.url } }),
    );

    const window = await enter(owner, roomId);
    approveAll(window);
    await instruct(window, agentId);
    expect([window.statuses[agentId], ...replies(window)]).toEqual([
      'idle',
      'I will look at the folder first.',
      'Now I write the file.',
      'And I change the greeting.',
      'Done. I wrote **hello.txt** and changed its greeting.',
    ]);
    expect(window.agents[0]).toMatchObject({ runtime: 'cloud', branch: expect.stringMatching(/^nuvra\//) });
    expect(JSON.stringify(window.agents)).not.toContain(server.ctx.config.dataDir);
  });
});
