import { once } from 'node:events';
import { expect, vi } from 'vitest';
import { type StubTool, startStubMcp } from '../../../test/stub-mcp';
import type { AutomationRunDetail, AutomationRunStatus, AutomationSnapshot } from '../../common/automations';
import type { NoticeKind } from '../../common/notices';
import type { RunPromptPayload } from '../../common/worker';
import { automationClock } from '../automations/clock';
import type { ServerConfig } from '../core/config';
import { machineLink } from '../machines/link';
import { connectApp, hubOf, teamOf, textOf } from './integrations';
import { PATIENT, playedAgent } from './issues';
import { NEW_AGENT, type PlayedMachine, playAgents } from './room';
import { startTestServer, type TestPerson } from './server';

/** A tracker's tools: a read, a write that can be drafted, and one that can't. */
export const trackerTools = (): StubTool[] => [
  { name: 'list_issues', call: () => 'ENG-1 has no repro.' },
  { name: 'create_comment', call: () => 'Commented.' },
  { name: 'delete_issue', call: () => 'Deleted.' },
];

export const FOLDER = '/srv/run';

/** The kinds of notices that tests of automations are about. Others come beside them without failing any. */
const TOLD: NoticeKind[] = [
  'approval',
  'review',
  'run_failed',
  'automation_failed',
  'automation_created',
  'automation_finished',
  'event',
];

export type AutomationWorld = Awaited<ReturnType<typeof startAutomationWorld>>;
type Made = { id: string };

/** A team of three with the owner's Linear connection and a machine of theirs, whose agents the test plays. */
export async function startAutomationWorld(config: Partial<ServerConfig> = {}) {
  const server = await startTestServer({ config });
  const [owner, admin, member] = [
    await server.person('Owner'),
    await server.person('Admin'),
    await server.person('Member'),
  ];
  const orgId = await teamOf(owner, admin, member);
  await owner.call('PATCH', `/orgs/${orgId}/members/${admin.id}`, { role: 'admin' });
  const tracker = await startStubMcp(trackerTools());
  const connection = await connectApp(owner, orgId, tracker.url);
  const answers = { 'worker:prepare-repo': () => ({ path: FOLDER }) };
  const plugIn = () => playAgents(owner, 'laptop', { answers, maxConcurrent: 32 });
  const taken = new Set<RunPromptPayload>();

  const world = {
    server,
    owner,
    admin,
    member,
    orgId,
    tracker,
    connection,
    machine: (await plugIn()) as PlayedMachine,

    /** The request for one that is run by hand on the machine, unless `more` says otherwise. */
    input: (more: object = {}) => ({
      orgId,
      prompt: 'Go through the new issues.',
      mode: 'auto',
      backend: 'claude-code',
      modelId: 'auto',
      machineId: 'laptop',
      triggers: [{ kind: 'manual', enabled: true }],
      actions: [],
      ...more,
    }),
    async create(more: object = {}, person: TestPerson = owner) {
      const { body } = await person.call('POST', '/automations', world.input(more));
      if (body.error) throw new Error(body.error);
      return (body as AutomationSnapshot).automation;
    },
    /** A room of the owner's with one agent on the machine, as the fields that send runs there. */
    async seat(room: object = {}, agent: object = {}) {
      const roomId: string = (await owner.call('POST', '/rooms', { name: 'Session', orgId, ...room })).body.id;
      const { body } = await owner.call('POST', `/rooms/${roomId}/agents`, {
        ...NEW_AGENT,
        machineId: 'laptop',
        ...agent,
      });
      return { roomId, roomAgentId: body.id as string, machineId: null };
    },
    read: async ({ id }: Made, person = owner): Promise<AutomationSnapshot> =>
      (await person.call('GET', `/automations/${id}`)).body,
    detail: async (runId: string, person = owner): Promise<AutomationRunDetail> =>
      (await person.call('GET', `/automations/runs/${runId}`)).body,
    /** Answers the new run's id. */
    async run({ id }: Made, person = owner): Promise<string> {
      const { body } = await person.call('POST', `/automations/${id}/run`, {});
      if (body.error) throw new Error(body.error);
      return body.runs[0].id;
    },
    until: (runId: string, status: AutomationRunStatus, patience = PATIENT) =>
      vi.waitFor(async () => {
        const run = await world.detail(runId);
        expect(run.status, run.error).toBe(status);
        return run;
      }, patience),
    /** The next agent that is started for a run, or in a room. */
    async agentOf(runOrRoomId: string) {
      const { machine } = world;
      const run = await vi.waitUntil(
        () => machine.prompts.find((each) => each.roomId === runOrRoomId && !taken.has(each)),
        PATIENT,
      );
      taken.add(run);
      return {
        ...playedAgent(machine, run),
        use: async (tool: string, args: object = {}) => textOf(await (await hubOf(run)).call(`linear__${tool}`, args)),
        /** What its tool does before it edits or runs something. */
        async ask(tool: string, input: object, machine?: object): Promise<{ allow: boolean; reason?: string }> {
          if (!run.gate) return { allow: true };
          const headers = { Authorization: `Bearer ${run.gate.token}`, 'Content-Type': 'application/json' };
          return (
            await fetch(run.gate.url, { method: 'POST', headers, body: JSON.stringify({ tool, input, machine }) })
          ).json() as never;
        },
      };
    },
    /** Waits until all that is due has been done. */
    settle: () => automationClock(server.ctx).catchUp(),
    async unplug(): Promise<void> {
      const link = machineLink(server.ctx);
      const gone = link.online('laptop') && once(link.events, 'gone');
      world.machine.socket.disconnect();
      await gone;
    },
    /** Sets the clock, where it then stands still. The machine is off meanwhile, as its socket would take it for a sleep. */
    async setTime(at: number | string, { restart = false } = {}): Promise<void> {
      await world.settle();
      await world.unplug();
      vi.setSystemTime(at);
      if (restart) await server.restart();
      await world.settle();
      world.machine = await plugIn();
    },
    pass: (ms: number, options?: { restart?: boolean }) => world.setTime(Date.now() + ms, options),
    notices: async (person: TestPerson): Promise<{ kind: string; title: string; body: string; href: string }[]> =>
      (await person.call('GET', '/notifications')).body.items.filter(({ kind }: { kind: NoticeKind }) =>
        TOLD.includes(kind),
      ),
    async close() {
      vi.useRealTimers();
      await server.close();
      tracker.stop();
    },
  };
  return world;
}
