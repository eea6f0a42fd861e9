import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { AgentEvent, GitWork, WorkspaceGitSnapshot } from '../../common/worker';
import { messageAgent } from '../room-agents/messaging';
import { type AskRoom, type AskWorld, startAskWorld } from '../testing/ask';
import { EMPTY_GIT } from '../testing/empty-git';
import { editOf } from '../testing/memory';
import { playAgents } from '../testing/room';
import { reachOf } from './reach';
import { described, recordsIn } from './records';

let world: AskWorld;
let git = EMPTY_GIT as unknown as WorkspaceGitSnapshot;
/** What the machine says of missing work; an older one says nothing. */
let lost: (GitWork & { kept?: string[] }) | undefined;
const answers = { 'worker:workspace-git': () => ({ snapshot: git, lost, kept: lost?.kept }) };
beforeAll(async () => {
  world = await startAskWorld({}, answers);
});
beforeEach(() => {
  see([], 'Begin');
  lost = undefined;
});
afterAll(() => world.server.close());

const change = (from: string, to: string) =>
  ({ ...editOf('src/header.css'), diffPatch: `@@ -1 +1 @@\n-${from}\n+${to}\n`, canRevert: true }) as AgentEvent;

async function work(room: AskRoom, request: string, reply: string, ...events: AgentEvent[]) {
  const run = await room.begin(request);
  world.machine.say(run.run, ...events);
  await run.end(reply);
}

async function revertInApp({ host }: AskRoom) {
  const asked = new Promise((resolve) => world.machine.socket.once('worker:revert-files', resolve));
  const edit = await vi.waitUntil(() => host.messages.find(({ diffPatch }) => diffPatch));
  host.socket.emit('revert-changes', { messageId: edit.id });
  world.machine.socket.emit('worker:files-reverted', await asked);
  await vi.waitUntil(() => host.heard.some(([name]) => name === 'changes-reverted'));
}

/** What git says from now on: the files that differ from the last commit, and the commits, the newest first. */
function see(paths: string[], ...subjects: string[]) {
  const commits = subjects.map((subject) => ({ sha: subject, subject, author: 'Ana', relativeTime: 'now' }));
  git = { ...git, commits, changes: paths.map((path) => ({ path, status: 'M', staged: false })) };
}
const PANEL = (room: AskRoom) => `/rooms/${room.id}/agents/${room.agentId}/workspace/git`;
/** Somebody opens the agent's panel. */
async function look(room: AskRoom, ...now: Parameters<typeof see>) {
  see(...now);
  const seen = world.server.ctx.db
    .prepare<[string], string>('SELECT body FROM seen_folders WHERE agent_id = ?')
    .pluck();
  // While the machine is asked what became of something, another look counts for nothing.
  await vi.waitFor(async () => {
    expect((await world.owner.call('GET', PANEL(room))).status).toBe(200);
    const { heads, paths } = JSON.parse(seen.get(room.agentId)!);
    expect([heads.at(-1).sha, paths]).toEqual([now[1], now[0]]);
  });
}
async function onOtherBranch(play: () => Promise<void>) {
  const { branch } = git;
  git = { ...git, branch: 'theirs' };
  await play();
  git = { ...git, branch };
}
const HEADER = 'src/header.css';
const [BEGIN, CRIMSON] = [['Begin'], ['Crimson', 'Begin']];

/** One look after the other, each at these commits. From a record on, that is what the machine says of missing work. */
const looks =
  (...steps: (string[] | typeof lost)[]) =>
  async (room: AskRoom) => {
    for (const step of steps) {
      if (Array.isArray(step)) await look(room, [], ...step);
      else lost = step;
    }
  };

const looked: AgentEvent = { kind: 'tool_done', callId: 'git', name: 'Bash', detail: 'ok' };
const undo = (room: AskRoom) => work(room, 'Mach das wieder rückgängig', 'Erledigt.', change('crimson', 'navy'));

test.each<[way: string, isStill: boolean, (room: AskRoom) => Promise<void>]>([
  ['nothing', true, async () => {}],
  ['other work', true, (room) => work(room, 'Tidy up', 'Tidied up.', editOf('src/other.css'))],
  ['an “undo that” with git', false, (room) => work(room, 'No, undo that please', 'Fine.', looked)],
  ['a run that puts its lines back', false, undo],
  ['a revert in the app', false, revertInApp],
  ['a commit', true, looks(CRIMSON)],
  [
    'its files were discarded',
    false,
    async (room) => {
      await look(room, [HEADER], 'Begin');
      await look(room, [], 'Begin');
    },
  ],
  ['its commit was reset', false, looks(CRIMSON, BEGIN)],
  [
    'its commit was reset after a person had had their own branch there',
    false,
    async (room) => {
      await look(room, [], ...CRIMSON);
      await onOtherBranch(() => look(room, [], 'Begin'));
      await looks(CRIMSON, BEGIN)(room);
    },
  ],
  [
    'its commit was reset, and stands on another branch that was there before',
    true,
    looks(CRIMSON, { commits: [], paths: [] }, BEGIN),
  ],
  [
    'its commit was reset together with one that stands on another branch',
    false,
    looks(CRIMSON, ['Moved', ...CRIMSON], { commits: ['Crimson'], paths: [] }, BEGIN),
  ],
  [
    'its files were committed on another branch',
    true,
    async (room) => {
      await look(room, [HEADER], 'Begin');
      await looks({ commits: [], paths: [] }, BEGIN)(room);
    },
  ],
  ['its commit was reset, and is there again', true, looks(CRIMSON, BEGIN, CRIMSON)],
  [
    'its commit was reset, and picked back',
    true,
    looks(CRIMSON, BEGIN, { commits: [], paths: [], kept: ['Crimson'] }, ['Crimson again', 'Begin']),
  ],
  [
    'its commit was reset, and its folder was cloned anew',
    false,
    looks(CRIMSON, BEGIN, { commits: [], paths: [] }, ['More', 'Begin']),
  ],
  [
    'its branch was reset to what was just fetched',
    false,
    looks(CRIMSON, { commits: ['Crimson'], paths: [] }, ['Fetched', 'Begin']),
  ],
  [
    'its files were discarded for what was just fetched',
    false,
    async (room) => {
      await look(room, [HEADER], 'Begin');
      await looks({ commits: [], paths: [HEADER] }, ['Fetched', 'Begin'])(room);
    },
  ],
  ['its commit was rebased', true, looks(CRIMSON, { commits: [], paths: [] }, ['Crimson anew', 'Fetched', 'Begin'])],
  [
    'its commit was reset, and another agent still has it',
    false,
    async (room) => {
      await looks(CRIMSON, BEGIN)(room);
      await looks(BEGIN, CRIMSON)(await world.openRoom('Elsewhere'));
    },
  ],
  [
    'its commit was moved to a branch of its own',
    true,
    async (room) => {
      await look(room, [], ...CRIMSON);
      git = { ...git, branches: [...git.branches, 'crimson'] };
      await look(room, [], 'Begin');
    },
  ],
  ['its commit was reverted', false, looks(CRIMSON, ['Revert "Crimson"', ...CRIMSON])],
  [
    'the revert of its commit was reverted',
    true,
    looks(CRIMSON, ['Revert "Crimson"', ...CRIMSON], ['Reapply "Crimson"', 'Revert "Crimson"', ...CRIMSON]),
  ],
  [
    'an undo that was undone in other words',
    true,
    async (room) => {
      await undo(room);
      await work(room, 'Doch wieder so', 'Gut.', change('navy', 'crimson'));
    },
  ],
  [
    'an undo that was undone with git',
    true,
    async (room) => {
      await undo(room);
      await work(room, 'Bring it back please', 'Fine.', looked);
    },
  ],
  [
    'an undo that was undone, and undone once more',
    false,
    async (room) => {
      await undo(room);
      await work(room, 'Doch wieder so', 'Gut.', change('navy', 'crimson'));
      await undo(room);
    },
  ],
])('after %s a change counts as there: %s', async (_, isStill, happen) => {
  const thing = `Q${Math.random().toString(36).slice(2, 8)}`.toLowerCase();
  const room = await world.openRoom(`Colours of ${thing}`);
  await work(
    room,
    `Paint the ${thing} header crimson`,
    `The colour of the ${thing} header is crimson now.`,
    change('navy', 'crimson'),
  );
  await look(room, [], 'Begin');
  await happen(room);

  const { content, sources } = await world.ask(world.owner, `What colour is the ${thing} header?`);
  expect(content).toContain('crimson');
  expect([/undone since/.test(content), sources[0]!.subtitle.endsWith('undone since')]).toEqual([!isStill, !isStill]);
  const { db } = world.server.ctx;
  const reach = reachOf(db, { orgId: world.orgId, personId: world.owner.id });
  const done = await recordsIn(db, reach, { kinds: ['agent run'], states: ['done'] });
  expect(described(db, done).some(({ title }) => title.includes(thing))).toBe(isStill);
});

test('what a person resets on their own branch undoes nothing on the agent’s', async () => {
  const room = await world.openRoom('Fence');
  await onOtherBranch(() => look(room, [], 'Begin'));
  await work(room, 'Paint the fence teal', 'The colour of the fence is teal now.', change('navy', 'teal'));
  await look(room, [], 'Teal', 'Begin');
  await onOtherBranch(async () => {
    await look(room, [], 'Begin');
    await look(room, [], 'Theirs', 'Begin');
    await look(room, [], 'Begin');
  });
  const { content } = await world.ask(world.owner, 'What colour is the fence?');
  expect(content).toContain('teal');
  expect(content).not.toMatch(/undone since/);
});

test('what one agent hands on to another is no source by itself', async () => {
  const { server, owner } = world;
  const room = await world.openRoom('Plans');
  await world.remember('Team plan', 'A practice pays 29 euros a month.', { kind: 'decision' });
  const person = { ...owner, tokenId: '' };
  const handsOn = { attachmentIds: [], docIds: [], fromAgentId: room.agentId };
  const order = 'The Team plan costs 35 euros a month.';
  await messageAgent(server.ctx, person, room.id, room.agentId, order, handsOn);
  const { sources } = await world.ask(owner, 'What does the Team plan cost?');
  expect(sources.map(({ kind }) => kind)).toEqual(['memory']);
});

test('what was taken back with git while the server was away counts as undone', async () => {
  const room = await world.openRoom('Banner');
  await work(room, 'Paint the banner teal', 'The colour of the banner is teal now.', change('navy', 'teal'));
  await look(room, [], 'Begin');
  await look(room, [], 'Teal', 'Begin');
  await world.server.restart();
  await playAgents(world.owner, 'laptop', { answers });
  await look(room, [], 'Begin');
  const { content } = await world.ask(world.owner, 'What colour is the banner?');
  expect(content).toMatch(/undone since/);
});
