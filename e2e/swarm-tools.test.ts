/*
 * Takes one swarm over the server's API from its goal to a pull request, with the real agent tools
 * talking to a stub model and a stub GitHub. The single test follows the swarm's states: research
 * up to the request for approval, a rejection that sends it back to work, then the approved build
 * and its export. The model's answer is held back until the test has posted a directive, which
 * fixes the point at which the swarm learns of it.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { SwarmSnapshot, SwarmStatus } from '../src/common/swarms';
import { agentToolsBin, type StubModel, startStubModel } from '../test/agent-tools';
import { type StubGithub, startStubGithub } from '../test/stub-github';
import { SWARM_GOAL, SWARM_REPOSITORY, swarmScript, whoIs } from '../test/swarm-script';
import { writeToolWrappers } from '../test/tool-wrappers';
import { callAsPerson, onlineMachineId, startAppWithTools, tokenOf } from './agent-app';
import { type DesktopApp, signIn } from './desktop-app';

const REPOSITORY = 'acme/shop';
const DIRECTIVE = 'Leave the database alone.';

/**
 * Awaited at the top level because `skipIf` needs the answer while the tests are still being
 * collected.
 */
const bin = await agentToolsBin();
let model: StubModel;
let github: StubGithub;
let app: DesktopApp;
let isAsked = false;
let letAnswer: () => void;

beforeAll(async () => {
  if (!bin) return;
  // The model keeps its first answer until the directive is posted.
  const directed = new Promise<void>((resolve) => (letAnswer = resolve));
  [model, github] = await Promise.all([
    startStubModel(() => {
      isAsked = true;
      // The promise settles once, so after the directive any further call gets its script without
      // delay.
      return directed.then(() => swarmScript({ digger: 'codex', judge: 'opencode' }));
    }),
    startStubGithub(),
  ]);
  const prepare = (home: string) => writeToolWrappers(join(home, 'bin'), { github });
  app = await startAppWithTools(bin, model.url, prepare, { NUVRA_GITHUB_API: github.url });
  await signIn(app, { email: 'owner@example.com', name: 'Owner' });
  await callAsPerson(app, 'POST', '/workspace/github', { token: github.issueToken('owner') });
}, 600_000);
afterAll(async () => {
  await app?.close();
  github?.stop();
  model?.stop();
});

async function download(path: string): Promise<string> {
  const token = await tokenOf(app);
  // Fetched directly, since the body is a zip file and has to be kept as bytes.
  const response = await fetch(`${app.serverUrl}/api${path}`, { headers: { Authorization: `Bearer ${token}` } });
  writeFileSync(join(app.home, 'export.zip'), Buffer.from(await response.arrayBuffer()));
  return join(app.home, 'export.zip');
}

test.skipIf(!bin)(
  'a swarm goes from its goal to one pull request, on the real agent tools',
  { timeout: 2_400_000 },
  async ({ skip }) => {
    const machineId = await onlineMachineId(app);
    // A machine can be online before it has reported its agent tools, and the list is empty until
    // then.
    const hasLookedForTools = async () => (await callAsPerson(app, 'GET', '/machines')).machines[0].agents.length > 0;
    await vi.waitUntil(hasLookedForTools, { timeout: 120_000, interval: 200 });
    const repoUrl = github.createRepository(REPOSITORY, SWARM_REPOSITORY);
    const created = await callAsPerson(app, 'POST', '/swarms', {
      goal: SWARM_GOAL,
      repoUrl,
      backend: 'claude-code',
      machineId,
    });
    const path = `/swarms/${created.swarm.id}`;
    const until = (status: SwarmStatus) =>
      vi.waitUntil(
        async () => {
          const now: SwarmSnapshot = await callAsPerson(app, 'GET', path);
          // A swarm that stopped for a reason other than success will not reach the awaited
          // status. Throwing ends `waitUntil` at once, with the first events as the explanation,
          // where returning false would use up the twenty minutes.
          if (now.swarm.stopReason && now.swarm.status !== 'done')
            throw new Error(JSON.stringify(now.events.slice(0, 9)));
          // The status alone is not enough: agents may still be at work under it. The snapshot
          // itself is returned, so callers can check the very state that ended the wait.
          return now.swarm.status === status && !now.swarm.runningAgents && now;
        },
        { timeout: 1_200_000, interval: 300 },
      );
    // The same prompt can come with several requests, so duplicates are dropped. The set keeps the
    // order of first appearance.
    const promptsOf = (label: string) =>
      [...new Set(model.requests.map(({ prompt }) => prompt))].filter((prompt) => whoIs(prompt).label === label);

    await vi.waitUntil(() => isAsked, { timeout: 600_000 });
    await callAsPerson(app, 'POST', `${path}/directives`, { body: DIRECTIVE });
    letAnswer();
    const researched = await until('awaiting_approval');
    // The first orchestrator prompt was already on its way when the directive was posted, and the
    // second is the earliest that can carry it.
    expect(
      promptsOf('orchestrator')
        .slice(0, 2)
        .map((prompt) => prompt.includes(DIRECTIVE)),
    ).toEqual([false, true]);
    expect(researched.ledger!.planMd).toContain(DIRECTIVE);
    // The ratings lie 16 points either side of 1200, as after one decided match between equals
    // with an Elo factor of 32: 32 × (1 - 0.5) = 16.
    expect(researched.hypotheses.toSorted((a, b) => b.elo - a.elo)).toMatchObject([
      { title: 'The cause is the price lookup', status: 'promoted', elo: 1216, critiques: 1 },
      { title: 'The cause is the payment call', status: 'rejected', elo: 1184, critiques: 1 },
    ]);
    const verdicts = researched.events.filter(({ kind }) => kind === 'verification').map(({ message }) => message);
    expect(verdicts).toEqual(['Passed: I opened every source.', 'Failed: The report has no sources.']);
    // Each backend speaks its own API format. The script moves the digger and the judge to other
    // tools, while the scout is left on the swarm's own backend.
    const formatOf = (label: string) => model.requests.find(({ prompt }) => whoIs(prompt).label === label)!.format;
    expect(['scout', 'digger', 'judge'].map(formatOf)).toEqual(['messages', 'responses', 'chat']);

    await callAsPerson(app, 'POST', `${path}/reject`, { note: 'Can prices go stale?' });
    expect((await until('awaiting_approval')).tasks.at(-1)!.resultMd).toContain('Can prices go stale?');
    // Research alone must not push a branch, so only main exists before the approval.
    expect(github.git(REPOSITORY, 'branch', '--format=%(refname:short)')).toBe('main\n');

    await callAsPerson(app, 'POST', `${path}/approve`, {});
    const { swarm } = await until('done');
    expect(swarm).toMatchObject({ stopReason: 'completed', phase: 'build' });
    // An id ending in 1a2b3c4d gives the branch nuvra/swarm-1a2b3c4d.
    const head = `nuvra/swarm-${swarm.id.slice(-8)}`;
    expect(github.pulls).toMatchObject([
      { head, base: 'main', state: 'open', body: expect.stringContaining('Turns the cache on') },
    ]);
    // Both changed settings survive the conflict, and the history holds exactly one merge commit.
    expect(github.git(REPOSITORY, 'show', `${head}:settings.txt`)).toBe('timeout=30\ncache=on\nretries=3\n');
    expect(github.git(REPOSITORY, 'log', '--merges', '--format=%s', head)).toBe('Keep both settings\n');

    // `error` is set when the program could not be started at all. Everything before the export
    // has been checked by then.
    if (spawnSync('unzip').error) return skip('no unzip to open the export with');
    const archive = await download(`${path}/export`);
    const unzip = (...args: string[]) => execFileSync('unzip', args, { encoding: 'utf8' });
    expect(unzip('-t', archive)).toContain('No errors detected');
    expect(unzip('-p', archive, 'artifacts/report.md')).toContain(`${repoUrl}/pull/1`);
    expect(unzip('-p', archive, 'transcripts/merger.md')).toContain('CONFLICT');
  },
);
