/*
 * Plays a whole swarm against a real server process, with a scripted model and a stub of GitHub,
 * and kills the server at chosen steps of the agents. A hook before each played step does the
 * killing and restarting, while the test polls the swarm through the server's API, approves the
 * plan and waits for the end. The final snapshot and the repository must then show that no work
 * was lost, done twice or wrongly charged. The environment, the tools and the stubs have to be in
 * place before the server starts.
 */
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { SwarmSnapshot, SwarmStatus } from '../src/common/swarms';
import { type PlayedStep, type PlayedSwarm, startPlayedSwarm } from '../test/played-swarm';
import { createStandInHome, type StandInHome } from '../test/stand-in-home';
import { type StubGithub, startStubGithub } from '../test/stub-github';
import { SWARM_GOAL, SWARM_REPOSITORY } from '../test/swarm-script';
import { writeToolWrappers } from '../test/tool-wrappers';
import { type ServerProcess, startServerProcess } from './server-process';

/** Far more than all runs that die come to, which are reckoned by their characters. */
const COST = 1;

let home: StandInHome;
let github: StubGithub;
let played: PlayedSwarm;
let server: ServerProcess;

beforeAll(async () => {
  home = createStandInHome();
  github = await startStubGithub();
  played = await startPlayedSwarm({ costUsd: COST });
  writeToolWrappers(join(home.path, 'bin'), { github });
  played.install(join(home.path, 'bin'));
  vi.stubEnv('NUVRA_GITHUB_API', github.url);
  vi.stubEnv('IS_SANDBOX', '1');
  server = await startServerProcess(join(home.path, 'server'));
  await server.call('POST', '/workspace/github', { token: github.issueToken('team') });
  await server.call('POST', '/auth/anthropic-byok-key', { apiKey: 'own-key-0123456789' });
}, 600_000);
afterAll(() => {
  server.stop();
  github.stop();
  home.remove();
  played.stop();
});

/** Before these steps, the first time that each is reached. The eighth is in the middle of a merge. */
const KILLS = [
  /^orchestrator create_task.*Try to refute/,
  /^researcher hypothesis_propose/,
  /^critic task_complete/,
  /^ranker task_complete/,
  /^verifier task_complete/,
  /^orchestrator request_phase_change/,
  /^engineer notes_write/,
  /^integrator .*Keep both settings/,
  /^integrator task_complete/,
  /^orchestrator declare_done/,
];

// The agents run on the server, so each kill takes the one that works along, in the middle of its cycle.
test('a swarm outlives ten kills of the server', { timeout: 2_400_000 }, async () => {
  const repository = 'team/shop';
  const left = new Set(KILLS);
  // A step becomes one line for the patterns, such as "critic task_complete {…}" or the role
  // followed by the shell command. The pattern is struck off before the kill, so that the same
  // step gets through when the restarted swarm comes to it again.
  played.beforeStep = async ({ role, step }: PlayedStep) => {
    const line = `${role} ${'shell' in step ? step.shell : `${step.tool} ${JSON.stringify(step.args)}`}`;
    const kill = [...left].find((pattern) => pattern.test(line));
    if (!kill) return;
    left.delete(kill);
    await server.kill();
    await server.startAgain();
    // The run is dead, whether or not its connection has closed yet.
    await new Promise(() => {});
  };
  const { swarm } = await server.call('POST', '/swarms', {
    goal: SWARM_GOAL,
    repoUrl: github.createRepository(repository, SWARM_REPOSITORY),
    backend: 'claude-code',
    budgetUsd: 100,
    maxRunning: 1,
  });
  const until = (status: SwarmStatus) =>
    vi.waitUntil(
      async () => {
        // Between a kill and the restart the call fails. That counts as "not yet", and polling
        // goes on.
        const now: SwarmSnapshot | null = await server.call('GET', `/swarms/${swarm.id}`).catch(() => null);
        // A swarm that stopped for another reason won't get any further, so its events are shown
        // at once instead of after the timeout of 20 minutes.
        if (now?.swarm.stopReason && now.swarm.status !== 'done')
          throw new Error(JSON.stringify(now.events.slice(0, 9)));
        // The status alone isn't enough: an agent that is still running could change the snapshot
        // after it was taken.
        return now?.swarm.status === status && !now.swarm.runningAgents && now;
      },
      { timeout: 1_200_000, interval: 250 },
    );

  await until('awaiting_approval');
  // Until the approval, no branch but `main` may exist in the repository.
  expect(github.git(repository, 'branch', '--format=%(refname:short)')).toBe('main\n');
  await server.call('POST', `/swarms/${swarm.id}/approve`, {});
  const end = await until('done');
  // Each kill has really taken place. Otherwise a pattern that matches nothing would make the test
  // easier unnoticed.
  expect([...left]).toEqual([]);

  const pulls = github.pulls.filter((pull) => pull.repository === repository);
  expect(pulls).toHaveLength(1);
  const settings = github.git(repository, 'show', `${pulls[0]!.head}:settings.txt`);
  expect(settings.trim().split('\n').sort()).toEqual(['cache=on', 'retries=3', 'timeout=30']);
  const report = end.artifacts.find(({ kind }) => kind === 'report')!;
  expect((await server.call('GET', `/swarms/${swarm.id}/artifacts/${report.id}`)).content).toContain(
    `${repository}/pull/1`,
  );

  expect(end.tasks.map(({ status }) => status)).toEqual(Array(13).fill('done'));
  expect(end.hypotheses).toMatchObject(Array(2).fill({ matches: 1, critiques: 1 }));
  expect(end.events.filter(({ kind }) => kind === 'verification')).toHaveLength(3);
  const said = end.posts
    .filter(({ bodyMd }) => !bodyMd.includes('Verification passed'))
    .map(({ channel, bodyMd }) => channel + bodyMd);
  // A set drops repeats, so the lists are equal only if nothing was posted twice in a channel, as
  // a cycle that is run again might do.
  expect(said).toEqual([...new Set(said)]);
  expect(end.swarm.cyclesDone).toBe(end.agents.reduce((sum, { cycles }) => sum + cycles, 0));
  const count = (kind: string) => end.events.filter((event) => event.kind === kind).length;
  expect(count('cycle_interrupted') + count('cycle_lost')).toBeGreaterThanOrEqual(KILLS.length);
  // Each cycle that ran to its end costs 1, and the dead runs together stay below 1, which `floor`
  // cuts off. With 30 cycles done, 8 lost and 1 failed, 21.4 spent would give 21 on both sides.
  expect(Math.floor(end.swarm.spentUsd / COST)).toBe(
    end.swarm.cyclesDone - count('cycle_lost') - count('cycle_failed'),
  );
});
