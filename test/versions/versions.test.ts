import { execFile, execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, symlinkSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { promisify } from 'node:util';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { AGENT_TOOLS, type AgentBackendKind } from '../../src/common/agent-tools';
import type { AgentEvent } from '../../src/common/worker';
import { detectAgentTools } from '../../src/main/worker/agent-tools';
import { type AgentRunOptions, runAgentWithHandle } from '../../src/main/worker/run-driver';
import {
  agentToolsBin,
  NO_REGISTRY,
  useStubModel as pointAtModel,
  type StubModel,
  startStubModel,
} from '../agent-tools';
import { httpServer } from '../http-server';
import { createStandInHome, type StandInHome } from '../stand-in-home';

const BACKENDS = ['claude-code', 'codex', 'opencode'] as const satisfies AgentBackendKind[];
const HALF_A_YEAR_MS = 183 * 24 * 3600_000;

/** The newest version that was published before a time; null when no registry answers. */
async function publishedBefore(name: string, time: number): Promise<string | null> {
  // Only an unreachable registry becomes null and leads to skipped tests; another failure of npm
  // is thrown on.
  const answer = await promisify(execFile)('npm', ['view', name, 'time', '--json']).catch((error) => {
    if (NO_REGISTRY.test(error.stderr)) return null;
    throw error;
  });
  if (!answer) return null;
  // npm lists 'created' and 'modified' among the times, and prereleases too; the pattern lets
  // plain versions such as 1.2.3 through.
  const versions = Object.entries<string>(JSON.parse(answer.stdout))
    .map(([version, published]) => ({ version, published: Date.parse(published) }))
    .filter(({ version, published }) => /^\d+\.\d+\.\d+$/.test(version) && published < time);
  // Sorted by date, not by number: if 1.9.3 came out after 2.0.0, it is the one taken.
  return `${name}@${versions.sort((a, b) => b.published - a.published)[0]!.version}`;
}

describe.each([
  ['newest', 0],
  ['older', HALF_A_YEAR_MS],
])('the %s versions', (age, olderBy) => {
  let bin: string | null = null;
  let model: StubModel;
  let home: StandInHome;
  const asked: string[] = [];
  // Plays the server that a tool asks for leave: it notes the tool's name and refuses whatever
  // mentions `hello.txt` in its input.
  const gate = httpServer(async (request, response) => {
    const { tool, input } = (await json(request)) as { tool: string; input: unknown };
    asked.push(tool);
    response.end(JSON.stringify({ allow: !JSON.stringify(input).includes('hello.txt'), reason: 'Not this file.' }));
  });

  beforeAll(async () => {
    const names = BACKENDS.map((backend) => AGENT_TOOLS[backend].update.npm);
    const wanted = await Promise.all(names.map((name) => publishedBefore(name, Date.now() - olderBy)));
    // One unknown version leaves `bin` null, and with it the whole group is skipped. The age in
    // the name keeps the two sets of tools apart.
    if (wanted.every((each) => each !== null)) bin = await agentToolsBin(wanted, `nuvra-agent-tools-${age}`);
    model = await startStubModel();
    // Port 0 has the system pick a free one, which the gate's test reads back from the address.
    await new Promise<void>((resolve) => gate.listen(0, '127.0.0.1', resolve));
    home = createStandInHome();
    for (const backend of bin ? BACKENDS : []) {
      const { program } = AGENT_TOOLS[backend];
      symlinkSync(join(bin!, program), join(home.path, 'bin', program));
    }
    console.log(age, wanted.join(', '));
  }, 600_000);
  afterAll(() => {
    gate.close();
    // The setup may have failed before these were made, hence the question marks.
    home?.remove();
    model?.stop();
  });
  beforeEach(({ skip }) => {
    if (!bin) skip('no registry to install the agent tools from');
    model.play();
    // Emptied in place, since the gate goes on writing to this same array.
    asked.length = 0;
  });

  // The same backend and name lead back to the same folder, which lets a second run go on with the
  // first one's conversation. What is in `more` wins over the defaults.
  function start(backend: AgentBackendKind, name: string, more: Partial<AgentRunOptions> = {}) {
    const folder = join(home.path, `${backend}-${name}`);
    mkdirSync(folder, { recursive: true });
    if (!existsSync(join(folder, '.git'))) execFileSync('git', ['init', '-q'], { cwd: folder });
    const events: AgentEvent[] = [];
    const { promise } = runAgentWithHandle({
      cwd: folder,
      prompt: 'Write a greeting file',
      modelId: 'auto',
      backend,
      env: pointAtModel(home.path, model.url),
      // Gathered while the run goes on, so the events can be read even after its promise was
      // rejected.
      onEvent: (event) => events.push(event),
      ...more,
    });
    return { promise, events, greeting: () => readFileSync(join(folder, 'hello.txt'), 'utf8') };
  }

  test.each(BACKENDS)('%s works, answers and goes on with the conversation', async (backend) => {
    const first = start(backend, 'work');
    await first.promise;
    expect(first.greeting()).toBe('good morning world\nsecond line\n');
    expect(first.events.at(-1)).toMatchObject({ kind: 'done', result: expect.stringContaining('Done. I wrote') });
    expect(first.events.filter(({ kind }) => kind === 'tool_done').length).toBeGreaterThan(1);

    const session = first.events.find((event) => event.kind === 'session');
    model.play('Hello again.');
    const second = start(backend, 'work', { prompt: 'And now?', sessionId: session!.sessionId });
    await second.promise;
    expect(second.events.at(-1)).toMatchObject({ kind: 'done', result: 'Hello again.' });
    // Shows that the session was truly taken up again: a new conversation would bring no earlier
    // prompts.
    expect(model.requests[0]!.earlier.map(({ prompt }) => prompt)).toEqual(['Write a greeting file']);
  });

  test.each(BACKENDS)('%s asks before it acts, or says that it can’t', async (backend) => {
    const { port } = gate.address() as AddressInfo;
    const run = start(backend, 'gate', { gate: { url: `http://127.0.0.1:${port}`, token: 'any' } });
    const tool = (await detectAgentTools()).find(({ id }) => id === AGENT_TOOLS[backend].id)!;
    // A version that can't ask must refuse to start rather than act without leave.
    if (tool.tooOld) return expect(run.promise).rejects.toThrow('is too old');
    await run.promise;
    expect(asked.length).toBeGreaterThan(1);
    // The refused file must never have been written, so reading it has to fail.
    expect(run.greeting).toThrow('ENOENT');
  });

  test.each(BACKENDS)('%s: what a helper does is told once', async (backend) => {
    // One script serves both agents, told apart by the prompt. The main one waits for the helper's
    // file and two seconds more, so that it is still running while the helper's doings are
    // reported.
    model.play(({ prompt }) =>
      prompt.startsWith('Help')
        ? [{ shell: 'echo helped > helped' }, 'Helped.']
        : [{ help: 'Help out' }, { shell: 'until [ -e helped ]; do sleep 0.2; done; sleep 2' }, 'Done.'],
    );
    const run = start(backend, 'helper');
    await run.promise;
    const told = run.events.filter((event) => event.kind === 'tool_start' && event.detail.includes('echo helped'));
    // Several events may tell of the command as long as they share one call id. None at all fails
    // as well, since the size would be 0.
    expect(new Set(told.map((event) => 'callId' in event && event.callId)).size).toBe(1);
  });

  test.each(BACKENDS)('%s says in words that its key is refused, within its first tries', async (backend) => {
    model.play({ fail: 401, message: 'Wrong key' });
    const run = start(backend, 'key');
    await expect(run.promise).rejects.toThrow();
    expect(run.events.find(({ kind }) => kind === 'error')).toMatchObject({
      message: expect.stringMatching(/key|login/i),
    });
    // Bounds the retries: a refused key doesn't get better by asking again.
    expect(model.requests.length).toBeLessThan(12);
  });
});
