import { vi } from 'vitest';
import type { MemoryItem } from '../../common/memory';
import type { PloveExtras } from '../../common/room-events';
import type { AgentEvent, WorkspaceGitSnapshot } from '../../common/worker';
import { runById } from '../runs/run';
import { EMPTY_GIT } from './empty-git';
import { teamOf } from './integrations';
import { playedAgent } from './issues';
import { enter, NEW_AGENT, playAgents, type TestWindow } from './room';
import type { TestPerson, TestServer } from './server';

export const REPO = 'https://github.com/team/payments';

/** What an agent's tool says of an edit. */
export const editOf = (path: string): AgentEvent => ({
  kind: 'tool_done',
  callId: `edit-${path}`,
  name: 'Edit',
  detail: 'Output that is never learned',
  path: `${NEW_AGENT.repoPath}/${path}`,
  diffPatch: '@@ -1 +1 @@\n-a\n+b\n',
});

/** They make no words. */
const CONSONANTS = 'bcdfghjklmnpqrstvwxz';
let teams = 0;

export type MemoryTeam = Awaited<ReturnType<typeof memoryTeam>>;

/** A new team with an owner, a member, and a machine on which every folder is a clone of `REPO`; or the owner's own workspace. */
export async function memoryTeam(server: TestServer, { isPersonal = false } = {}) {
  // All names are equally long: only so much is told of a talk, with who said what.
  const letters = [400, 20, 1].map((each) => CONSONANTS[Math.floor(teams / each) % 20]);
  const person = async (name: string) => server.person(`${name} ${letters.join('')}`);
  teams++;
  const [owner, member] = [await person('Owner'), await person('Member')];
  const orgId = isPersonal ? owner.personalId : await teamOf(owner, member);
  const git: WorkspaceGitSnapshot = { ...EMPTY_GIT, remoteUrl: 'git@github.com:Team/Payments.git' };
  const machine = await playAgents(owner, `laptop-${teams}`, {
    maxConcurrent: 16,
    answers: { 'worker:workspace-git': () => ({ snapshot: git }) },
  });
  const brain = (who: TestPerson, method: string, path: string, body?: object) =>
    who.call(method, `/brain/${orgId}${path}`, body);

  /** The agent of a run that has reached the machine. */
  function played(run: (typeof machine.prompts)[number]) {
    const agent = playedAgent(machine, run);
    return {
      ...agent,
      prompt: agent.run.prompt,
      async finish(reply = 'Done.', events = [editOf('src/payouts.ts')]) {
        machine.say(agent.run, ...events);
        agent.end(reply);
        await vi.waitUntil(() => runById(server.ctx.db, agent.run.runId!)?.ended_at);
      },
    };
  }

  return {
    owner,
    member,
    orgId,
    machine,
    /** What git says in every folder. */
    git,
    brain,
    set: (settings: object) => brain(owner, 'PATCH', '/settings', settings),
    async write(title: string, more: object = {}, who = owner): Promise<MemoryItem> {
      const { body } = await brain(who, 'POST', '/memories', {
        scope: 'shared',
        kind: 'note',
        title,
        content: title,
        ...more,
      });
      if (body.error) throw new Error(body.error);
      return body.memory;
    },
    list: async (query = '', who = owner): Promise<MemoryItem[]> =>
      (await brain(who, 'GET', `/memories?${query}`)).body.memories,
    /** Waits until nothing is left to learn. */
    learned: () =>
      vi.waitUntil(() => !server.ctx.db.prepare('SELECT 1 FROM memory_lessons WHERE org_id = ?').get(orgId)),

    /** A room of the owner's with one agent. */
    async room(visibility = 'team', repoPath = NEW_AGENT.repoPath) {
      const id: string = (
        await owner.call('POST', '/rooms', { name: 'Payouts', orgId, visibility, controlMode: 'open' })
      ).body.id;
      const agentId: string = (
        await owner.call('POST', `/rooms/${id}/agents`, { ...NEW_AGENT, repoPath, machineId: machine.id })
      ).body.id;
      const windows = new Map<TestPerson, TestWindow>();
      const room = {
        id,
        agentId,
        scope: { scope: 'room', scopeId: id },
        async window(who = owner) {
          if (!windows.has(who)) windows.set(who, await enter(who, id));
          return windows.get(who)!;
        },
        async guest(role = 'editor') {
          const guest = await person(`Guest ${role}`);
          const { code } = (await owner.call('POST', `/auth/${id}/invite`, { role })).body;
          await guest.call('POST', `/auth/invite/${code}/join`);
          return guest;
        },
        /** Starts a run. `finish` ends it, after an edit unless other events are given. */
        async ask(text: string, who = owner, extras: PloveExtras | null = null) {
          const { socket, errors } = await room.window(who);
          const before = machine.prompts.length;
          socket.emit('plove-message', agentId, text, extras);
          await vi.waitUntil(() => machine.prompts[before] ?? errors[0]);
          if (errors[0]) throw new Error(errors[0]);
          return played(machine.prompts[before]!);
        },
        played,
        /** The prompt of a run that does nothing. */
        async promptFor(text: string, who = owner, extras: PloveExtras | null = null) {
          const run = await room.ask(text, who, extras);
          await run.finish('Fine.', []);
          return run.prompt;
        },
      };
      return room;
    },
  };
}
