/*
 * Runs a test server against a stub GitHub, with two people in one team and a machine whose agents
 * the test plays itself. A test creates a swarm, takes an agent's next open cycle, calls the
 * swarm's tools in that agent's place and ends the run with an event. Whether a cycle is over is
 * read from the server's database, while the runs come from the prompts that reached the machine.
 * The swarms' time moves only when the test passes it on, and one set of taken runs is shared by
 * all swarms here.
 */
import { vi } from 'vitest';
import { startStubGithub } from '../../../test/stub-github';
import { callTool, requestTools } from '../../../test/swarm-calls';
import { SWARM_GOAL, whoIs } from '../../../test/swarm-script';
import { canStopSwarm, type SwarmSnapshot } from '../../common/swarms';
import type { AgentEvent, RunPromptPayload, RunUsage } from '../../common/worker';
import { runById } from '../runs/run';
import { swarmClock } from '../swarms/clock';
import { openCyclesOf } from '../swarms/cycle';
import { lookAtSwarms } from '../swarms/engine';
import { EMPTY_GIT } from './empty-git';
import { teamOf } from './integrations';
import { playAgents } from './room';
import { startTestServer, type TestPerson } from './server';

/**
 * Polls every 5 ms instead of Vitest's usual 50; how long it waits in all stays at Vitest's
 * default.
 */
const SOON = { interval: 5 };
export const NO_TOKENS = { inputTokens: 0, outputTokens: 0, cacheReadTokens: 0, cacheWriteTokens: 0 };

export type SwarmWorld = Awaited<ReturnType<typeof startSwarmWorld>>;
export type PlayedCycle = ReturnType<SwarmWorld['cycleOf']>;
export type TestSwarm = Awaited<ReturnType<SwarmWorld['swarm']>>;

/** A team with a machine whose agents the test plays through the real tool server. The swarms' clock stands still. */
export async function startSwarmWorld() {
  const github = await startStubGithub();
  const server = await startTestServer({ config: { githubApi: github.url } });
  const [owner, member] = [await server.person('Owner'), await server.person('Member')];
  const orgId = await teamOf(owner, member);
  await owner.call('POST', '/workspace/github', { orgId, token: github.issueToken('team') });
  const answers = {
    'worker:prepare-repo': ({ dir }: { dir: string }) => ({ path: `/folders/${dir}` }),
    'worker:workspace-git': () => ({ snapshot: { ...EMPTY_GIT, ahead: 0 } }),
  };
  // Entries of `more` are spread last, so a test can replace a standard answer of the same name.
  const connect = (person: TestPerson, id: string, more: object = {}) =>
    playAgents(person, id, { answers: { ...answers, ...more }, maxConcurrent: 16 });
  const machine = await connect(owner, 'laptop');
  // The clock reads this variable at each call, so a change in `pass` takes effect at once.
  let now = Date.now();
  swarmClock(server.ctx).now = () => now;
  const taken = new Set<RunPromptPayload>();

  // Doesn't mark the run as taken, so `next` can call it just to ask whether a run is over. The
  // run needs a stored row whose details hold its job id.
  function cycleOf(run: RunPromptPayload, on = machine) {
    const tools = run.mcpServers!.plove_swarm!;
    // Uses `jobId` from the next line, which is set before anybody can call this.
    const isOver = () => !openCyclesOf(server.ctx.db, run.roomId).some(({ id }) => id === jobId);
    const { jobId } = JSON.parse(runById(server.ctx.db, run.runId!)!.details!);
    // Waits until the cycle is closed, so that a test doesn't read the swarm too early. Events
    // that leave the cycle open make it time out.
    async function finish(...events: AgentEvent[]): Promise<void> {
      on.say(run, ...events);
      await vi.waitUntil(isOver, SOON);
    }
    // Makes an unexpected outcome fail the test with the tool's own text: `call` throws on a
    // refusal, `refused` on a success. `attempt` goes around this check.
    async function expecting(isRefused: boolean, tool: string, args: object): Promise<string> {
      const { text, isError } = await callTool(tools, tool, args);
      if (isError !== isRefused) throw new Error(`${tool} was ${isError ? 'refused' : 'taken'}: ${text}`);
      return text;
    }
    const cycle = {
      ...whoIs(run.prompt),
      run,
      prompt: run.prompt,
      taskId: /\n## Your task: (t\d+)/.exec(run.prompt)?.[1],
      isOver,
      tools: async (): Promise<string[]> =>
        (await requestTools(tools, 'tools/list', {})).tools.map(({ name }: { name: string }) => name),
      attempt: (tool: string, args: object) => callTool(tools, tool, args),
      call: (tool: string, args: object = {}) => expecting(false, tool, args),
      refused: (tool: string, args: object = {}) => expecting(true, tool, args),
      spawn: (role: string, label: string) => cycle.call('spawn_worker', { role, label, brief: `Be ${label}.` }),
      task: (title: string, more: object = {}) =>
        cycle.call('create_task', { title, spec: 'Do it.', kind: 'work', ...more }),
      post: (bodyMd: string) => cycle.call('board_post', { channel: 'findings', kind: 'finding', bodyMd }),
      /** Each of these returns once the server has kept its books. */
      finish,
      /** Ends well, at this cost. */
      async end(usage: Partial<RunUsage> = { costUsd: 0.1 }): Promise<void> {
        await cycle.call('ledger_read');
        // A given `usage` replaces the default as a whole: `{ inputTokens: 5 }` leaves the other
        // token counts at 0 and carries no cost of 0.1.
        await finish({ kind: 'done', result: 'Done.', usage: { ...NO_TOKENS, ...usage } });
      },
      // Needs a prompt with a task heading, since `taskId` is undefined otherwise. The task is
      // completed first, while the run is still open.
      async complete(usage?: Partial<RunUsage>): Promise<void> {
        await cycle.call('task_complete', { taskId: cycle.taskId, resultMd: `Result of ${cycle.taskId}.` });
        await cycle.end(usage);
      },
      fail: (message: string) => finish({ kind: 'error', message }),
    };
    return cycle;
  }

  // A swarm on another machine is best asked for through `on`: a `machineId` in `more` changes the
  // order, but `next` would still search the prompts of `on`.
  async function swarm(more: object = {}, creator = owner, on = machine) {
    const wanted = { orgId, goal: SWARM_GOAL, backend: 'claude-code', machineId: on.id, deadlineHours: 10, ...more };
    const { body } = await creator.call('POST', '/swarms', wanted);
    if (body.error) throw new Error(body.error);
    const id: string = body.swarm.id;
    // Reads as the owner even if somebody else created the swarm, whereas `act` and `patch` speak
    // for the creator unless told otherwise.
    const read = async (): Promise<SwarmSnapshot> => (await owner.call('GET', `/swarms/${id}`)).body;
    const act = (action: string, body: object = {}, person = creator) =>
      person.call('POST', `/swarms/${id}/${action}`, body);
    return {
      id,
      read,
      act,
      patch: (changes: object, person = creator) => person.call('PATCH', `/swarms/${id}`, changes),
      direct: (body: string) => act('directives', { body }),
      /** Status and stop reason. */
      standing: async () => read().then(({ swarm }) => [swarm.status, swarm.stopReason].filter(Boolean).join(': ')),
      events: async (kind: string) => (await read()).events.filter((event) => event.kind === kind),
      /** The labels of those whose cycle waits or runs. */
      async busy(): Promise<string[]> {
        const ids = openCyclesOf(server.ctx.db, id).map(({ agent_id }) => agent_id);
        return (await read()).agents.filter((agent) => ids.includes(agent.id)).map(({ label }) => label);
      },
      /** The next cycle of that agent. */
      async next(label = 'orchestrator') {
        // Prompts of ended cycles are still in the list, hence the check for being over. It comes
        // last because `cycleOf` parses the run's details, which is meant for runs of this swarm
        // only.
        const isNext = (run: RunPromptPayload) =>
          run.roomId === id && !taken.has(run) && whoIs(run.prompt).label === label && !cycleOf(run).isOver();
        const run = await vi.waitUntil(() => on.prompts.find(isNext), SOON);
        taken.add(run);
        return cycleOf(run, on);
      },
    };
  }

  return {
    github,
    server,
    owner,
    member,
    orgId,
    machine,
    connect,
    cycleOf,
    swarm,
    /** Moves the swarms' clock on. */
    pass(ms: number): void {
      // The time moves first, so that the engine looks at the swarms with the new time.
      now += ms;
      lookAtSwarms(server.ctx);
    },
    /** Frees the machine for the next test. */
    async stopAll(): Promise<void> {
      for (const { id, status } of (await owner.call('GET', `/swarms?orgId=${orgId}`)).body) {
        if (canStopSwarm(status)) await owner.call('POST', `/swarms/${id}/stop`, {});
      }
    },
    async close(): Promise<void> {
      await server.close();
      github.stop();
    },
  };
}
