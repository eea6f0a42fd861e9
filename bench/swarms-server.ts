import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as delay } from 'node:timers/promises';
import { type RunPromptPayload, WORKER_ANSWERS } from '../src/common/worker';
import type * as BigSwarm from '../src/server/testing/big-swarm';
import type * as TestMachines from '../src/server/testing/machine';
import type * as TestServers from '../src/server/testing/server';
import { callTool } from '../test/swarm-calls';
import { SWARM_GOAL } from '../test/swarm-script';
import { openServerModules } from './load/server-modules';
import { figure, median, medianMs } from './support/timing';

const ROUNDS = 21;
const MAX_MS = 50;

/** What the server takes for a swarm of 500 cycles, 2,000 posts, 300 tasks and 40 agents. */
export async function run() {
  const { load, close } = await openServerModules();
  const server = await (await load<typeof TestServers>('testing/server')).startTestServer();
  try {
    const { db } = server.ctx;
    const owner = await server.person('Owner');
    const machine = await (await load<typeof TestMachines>('testing/machine')).playMachine(owner, 'laptop');
    for (const name of ['worker:prepare-repo', 'worker:workspace-git'] as const) {
      const answer = name === 'worker:prepare-repo' ? { path: '/folder' } : { error: 'No checkout.' };
      machine.on(name, ({ requestId }) => machine.emit(WORKER_ANSWERS[name], { requestId, ...answer }));
    }
    const nextRun = () => new Promise<RunPromptPayload>((resolve) => machine.once('worker:run-prompt', resolve));
    const draft = { goal: SWARM_GOAL, backend: 'claude-code', machineId: 'laptop', autoStart: false };
    const { id } = (await owner.call('POST', '/swarms', draft)).body.swarm;
    // The measured cycles are the last ones that it may run.
    (await load<typeof BigSwarm>('testing/big-swarm')).fillBigSwarm(db, id, { cycles: 499 - ROUNDS });

    let next = nextRun();
    await owner.call('POST', `/swarms/${id}/start`, {});
    const jobs = db.prepare('SELECT count(*) FROM jobs').pluck();
    const toJob: number[] = [];
    const toPrompt: number[] = [];
    const calls: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const { roomId, agentId, runId, mcpServers } = await next;
      next = nextRun();
      const post = { channel: 'findings', kind: 'finding', bodyMd: `Round ${round}` };
      calls.push(await medianMs(() => callTool(mcpServers!.plove_swarm!, 'board_post', post), 1));
      await owner.call('POST', `/swarms/${id}/directives`, { body: 'Go on.' });
      const [before, start] = [jobs.get(), performance.now()];
      machine.emit('worker:agent-event', { roomId, agentId, runId, event: { kind: 'done', result: '' } });
      while (jobs.get() === before) await new Promise(setImmediate);
      toJob.push(performance.now() - start);
      await next;
      toPrompt.push(performance.now() - start);
    }

    let etag = '';
    async function get(path: string, known = '') {
      const headers = { Authorization: `Bearer ${owner.token}`, 'If-None-Match': known };
      const response = await fetch(`${server.url}/api/swarms/${id}${path}`, { headers });
      etag = response.headers.get('etag')!;
      await response.arrayBuffer();
    }
    const changed: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      await owner.call('POST', `/swarms/${id}/directives`, { body: 'One more.' });
      changed.push(await medianMs(() => get(''), 1));
    }
    const unchanged = await medianMs(() => get('', etag));

    await get('/export');
    const stalls = monitorEventLoopDelay({ resolution: 1 });
    stalls.enable();
    await delay(5);
    await get('/export');
    stalls.disable();

    return [
      figure('from the end of a cycle to the next one’s job', median(toJob), MAX_MS),
      { name: 'and until its machine has the prompt', value: `${median(toPrompt).toFixed(1)} ms` },
      figure('a tool call that posts', median(calls), MAX_MS),
      figure('a poll of the swarm with one new post', median(changed), MAX_MS),
      figure('a poll that finds nothing new', unchanged, 10),
      figure('the longest that the export holds up the server', stalls.max / 1e6, MAX_MS),
    ];
  } finally {
    await server.close();
    await close();
  }
}
