import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { AgentBackendKind } from '../src/common/worker';
import { commitFiles, makeRepo, writeFiles } from '../src/main/worker/testing/git-fixture';
import { startTestMachine, type TestMachine } from '../src/server/testing/machine';
import { enter, NEW_AGENT, type TestWindow } from '../src/server/testing/room';
import { startTestServer, type TestPerson, type TestServer } from '../src/server/testing/server';
import {
  agentToolsBin,
  type Call,
  linkAgentTools,
  type Step,
  type StubModel,
  startStubModel,
  useStubModel,
} from '../test/agent-tools';
import { createStandInHome, type StandInHome } from '../test/stand-in-home';

let bin: string | null;
let model: StubModel;
let home: StandInHome;
let server: TestServer;
let owner: TestPerson;
let machine: TestMachine;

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
  server = await startTestServer();
  owner = await server.person('Owner');
  machine = await startTestMachine(server, owner);
});
afterEach(async () => {
  await machine?.stop();
  await server?.close();
  vi.unstubAllEnvs();
  home?.remove();
});

/** Each word is an indented line, with the line ends of Windows. */
const lines = (words: string) => words.replace(/(\S+) ?/g, '\t$1\r\n');

const changed = (patch = '') => patch.split('\n').filter((line) => /^[+-](?!\+\+ |-- )/.test(line));

it.each<AgentBackendKind>(['claude-code', 'codex', 'opencode'])(
  '%s: each edit shows its own change, and is taken back by itself',
  async (backend) => {
    const folder = makeRepo(join(home.path, 'project'), { 'a.txt': lines('one two three four five') });
    commitFiles(folder, 'Ignore', { '.gitignore': '.env\n' });
    writeFiles(folder, { 'a.txt': lines('mine one two three four five'), '.env': 'KEY=1\nOTHER=1\n' });
    const read = (path: string) => (existsSync(join(folder, path)) ? readFileSync(join(folder, path), 'utf8') : null);
    const calls: Call[] = [
      { edit: 'a.txt', from: '\ttwo', to: '\tTWO' },
      { edit: 'a.txt', from: '\tfour', to: '\tFOUR\n\tmore' },
    ];
    const work: Step[] = [
      { read: 'a.txt' },
      { read: '.env' },
      // In one answer. Of patches that it applies side by side Codex now and then tells only one.
      ...(backend === 'codex' ? calls : [{ calls }]),
      { edit: '.env', from: 'KEY=1', to: 'KEY=2' },
      { write: 'new.txt', content: 'new\n' },
    ];
    model.play(work);
    const roomId = (await owner.call('POST', '/rooms', { name: 'Session' })).body.id;
    const seat = { ...NEW_AGENT, backend, machineId: machine.id, repoPath: folder };
    const agentId = (await owner.call('POST', `/rooms/${roomId}/agents`, seat)).body.id;
    const window = await enter(owner, roomId);
    await window.begin(agentId, 'Work');
    await vi.waitFor(() => expect(window.statuses[agentId]).toMatch(/^(idle|error)/));
    // Its own instructions ask for commands in place of edits.
    if (backend === 'claude-code') expect(model.requests[0]!.system).toContain('change files with those tools');

    const edits = window.messages.filter(({ diffPatch }) => diffPatch);
    expect(
      edits
        .map(({ diffPatch }) =>
          changed(diffPatch)
            .join('')
            .replace(/[\r\t]/g, ''),
        )
        .sort(),
    ).toEqual(['+new', '-KEY=1+KEY=2', '-four+FOUR+more', '-two+TWO']);

    writeFiles(folder, { 'a.txt': lines('and mine one TWO three FOUR more five') });
    const revert = (text: string) => revertEdit(window, edits.find(({ diffPatch }) => diffPatch!.includes(text))!.id);
    expect(await revert('+\tTWO')).toBeNull();
    expect(read('a.txt')).toBe(lines('and mine one two three FOUR more five'));
    expect(await revert('+new')).toBeNull();
    expect(await revert('+KEY=2')).toBeNull();
    expect([read('new.txt'), read('.env')]).toEqual([null, 'KEY=1\nOTHER=1\n']);
    expect(window.heard.filter(([event]) => event === 'changes-reverted')).toHaveLength(3);

    writeFiles(folder, { 'a.txt': lines('one two three FOUR mine five') });
    expect(await revert('+\tFOUR')).toMatch(/a\.txt/);
    expect(read('a.txt')).toBe(lines('one two three FOUR mine five'));
    expect([window.errors, window.statuses[agentId]]).toEqual([[], 'idle']);
  },
);

/** The sentence of a refusal, or null. */
const revertEdit = (window: TestWindow, messageId: string) =>
  new Promise<string | null>((resolve) => window.socket.emit('revert-changes', { messageId }, resolve));
