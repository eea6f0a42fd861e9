import { execFileSync } from 'node:child_process';
import { appendFileSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { AgentBackendKind, AgentEvent, RunPromptPayload } from '../src/common/worker';
import type { Outgoing } from '../src/main/worker/outgoing-queue';
import { createRuns } from '../src/main/worker/runs';
import { WorkRoots } from '../src/main/worker/work-roots';
import { agentToolsBin, linkAgentTools, startStubModel, useStubModel } from '../test/agent-tools';
import { createStandInHome, type StandInHome } from '../test/stand-in-home';
import { startStubGithub } from '../test/stub-github';
import { startGitSite } from '../test/stub-github/git-site';

let bin: string | null;
let model: Awaited<ReturnType<typeof startStubModel>>;
let home: StandInHome;
let folder: string;
let env: Record<string, string>;
let sent: Outgoing[];

beforeAll(async () => {
  bin = await agentToolsBin();
  model = await startStubModel();
}, 600_000);

afterAll(() => model?.stop());

beforeEach(({ skip }) => {
  if (!bin) skip('no registry to install the agent tools from');
  home = createStandInHome();
  linkAgentTools(bin!, home.path);
  env = useStubModel(home.path, model.url);
  folder = join(home.path, 'work');
  mkdirSync(folder);
  execFileSync('git', ['init', '-q'], { cwd: folder });
  sent = [];
});

afterEach(() => home?.remove());

function createRunner() {
  const silent = () => {};
  return createRuns({
    roots: new WorkRoots([folder]),
    log: { info: silent, detail: silent, success: silent, warn: silent, error: silent },
    limit: 4,
    send: (item) => sent.push(item),
    onChange: silent,
  });
}

const prompt = (backend: AgentBackendKind): RunPromptPayload => ({
  roomId: 'r1',
  agentId: 'a1',
  prompt: '- write a greeting file',
  repoPath: folder,
  modelId: 'auto',
  backend,
  mode: 'agent',
  env,
});

const events = () =>
  sent.flatMap(({ event, payload }) => (event === 'worker:agent-event' ? [payload.event as AgentEvent] : []));

/** Every process that lives in the test's home folder. */
function processes(): string[] {
  return readdirSync('/proc').filter((pid) => {
    if (!/^\d+$/.test(pid) || Number(pid) === process.pid) return false;
    try {
      return readFileSync(`/proc/${pid}/environ`, 'utf8').includes(`HOME=${home.path}\0`);
    } catch {
      return false;
    }
  });
}

describe.each<AgentBackendKind>(['claude-code', 'codex', 'opencode'])('%s', (backend) => {
  it('thinks, lists, writes, edits and answers', async () => {
    await createRunner().start(prompt(backend));
    const told = events();
    expect(told[0]).toMatchObject({ kind: 'session', sessionId: expect.stringMatching(/./) });
    expect(told).toContainEqual({
      kind: expect.stringMatching(/^thinking/),
      text: expect.stringMatching(/wants a greeting/),
    });
    const calls = told.filter((event) => event.kind === 'tool_done');
    expect(calls).toHaveLength(3);
    expect(calls[0]).toMatchObject({ name: 'Bash', detail: expect.stringContaining('.git') });
    expect(calls[2]).toMatchObject({ diffPatch: expect.stringContaining('+good morning world') });
    expect(told.at(-1)).toMatchObject({
      kind: 'done',
      result: expect.stringContaining('Done. I wrote **hello.txt**'),
      usage: { inputTokens: expect.any(Number), outputTokens: expect.any(Number) },
    });
    expect(readFileSync(join(folder, 'hello.txt'), 'utf8')).toBe('good morning world\nsecond line\n');
    await vi.waitFor(() => expect(processes()).toEqual([]));
  });

  it('leaves no process when it is stopped in the middle', async () => {
    const runs = createRunner();
    const run = runs.start(prompt(backend));
    await vi.waitFor(() => expect(events().some(({ kind }) => kind === 'tool_start')).toBe(true));
    runs.abort({ roomId: 'r1' });
    const before = sent.length;
    await run;
    await vi.waitFor(() => expect(processes()).toEqual([]));
    await delay(200);
    expect(sent.length).toBe(before);
  });
});

it.each<AgentBackendKind>(['claude-code', 'codex', 'opencode'])(
  '%s pushes with the token of its run',
  async (backend) => {
    const github = await startStubGithub();
    const site = await startGitSite(github);
    onTestFinished(() => {
      site.stop();
      github.stop();
    });
    const url = github.createRepository('team/app', { 'a.txt': 'one\n' });
    appendFileSync(join(home.path, '.gitconfig'), site.settings);
    const push = `git commit -q --allow-empty -m Change && git push -q '${url}' HEAD:change`;
    model.play([{ shell: `git config user.name Bolt; git config user.email bolt@example.com; ${push}` }, 'Pushed.']);
    await createRunner().start({ ...prompt(backend), githubToken: github.issueToken('team') });
    expect(site.pushes).toEqual(['team to team/app']);
  },
);

it('Claude Code schedules no work for a time when its run is over', async () => {
  const wakeup = { delaySeconds: 60, reason: 'The build takes a while', prompt: 'Look at the build' };
  model.play([{ raw: 'ScheduleWakeup', args: wakeup }, 'I have looked.']);
  await createRunner().start(prompt('claude-code'));
  expect(events()).toContainEqual(expect.objectContaining({ kind: 'tool_done', isError: true }));
  await vi.waitFor(() => expect(processes()).toEqual([]));
});
