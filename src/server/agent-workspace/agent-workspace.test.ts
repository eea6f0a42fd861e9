/*
 * Runs the workspace routes of an agent from end to end: HTTP and socket calls go to a test
 * server, which passes them to a test machine that works on a git repository, with a stub in place
 * of GitHub. beforeAll builds one team, one room, one cloned folder and one agent, and the tests
 * share them. Commits, branches, the pull request and the integration branch carry over from one
 * test to the next, so their order matters, and a test that changes a setting or the agent's
 * machine puts it back.
 */
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type StubGithub, startStubGithub } from '../../../test/stub-github';
import type { AskDigest } from '../../common/ask';
import type { ToolApprovalRequest } from '../../common/chat';
import {
  commitFiles,
  gitHome,
  makeRemote,
  makeRepo,
  read,
  runGit,
  writeFiles,
} from '../../main/worker/testing/git-fixture';
import { refreshDiff } from '../room-agents/diffs';
import { messagesBefore } from '../runs/messages';
import { playMachine, startTestMachine, type TestMachine } from '../testing/machine';
import { nextEvent, startTestServer, type TestPerson, type TestServer } from '../testing/server';
import { preparedRepo } from './prepared-repos';

const REPOSITORY = 'https://github.com/team/project';

const home = gitHome();
let github: StubGithub;
let server: TestServer;
let owner: TestPerson;
let editor: TestPerson;
let viewer: TestPerson;
let stranger: TestPerson;
let laptop: TestMachine;
let team: string;
let room: string;
/** The folder that the laptop cloned, and the agent that works in it. */
let folder: string;
let agent: string;

beforeAll(async () => {
  // The second file has a name outside ASCII, so that listing and reading are tested with paths
  // that need encoding. The folder "start" is used again by the test that lists folders on the
  // machine.
  const start = makeRepo(join(home.path, 'start'), { 'README.md': 'One\n', '文書/説明.txt': 'Text\n' });
  mkdirSync(join(home.path, 'remotes/team'), { recursive: true });
  makeRemote(home.path, 'team/project', start);

  // The stub has to run before the server starts, because its address goes into the server's
  // config.
  github = await startStubGithub();
  github.issueToken('team', 'github-token-0123456789');
  github.repositories.push({ fullName: 'team/project' });
  const githubApi = github.url;
  vi.stubEnv('NUVRA_GITHUB_API', githubApi);

  server = await startTestServer({ config: { githubApi } });
  // Promise.all keeps the order of the names, so each person lands in the variable of the same
  // name.
  [owner, editor, viewer, stranger] = (await Promise.all(
    ['Owner', 'Editor', 'Viewer', 'Stranger'].map(server.person),
  )) as [TestPerson, TestPerson, TestPerson, TestPerson];
  team = (await owner.call('POST', '/orgs', { name: 'Team' })).body.org.id;
  const { code } = (await owner.call('POST', `/orgs/${team}/invites`, {})).body.invite;
  // The stranger doesn't join, which later makes them the one who gets 404 everywhere.
  for (const member of [editor, viewer]) await member.call('POST', `/orgs/invites/${code}/join`);
  await owner.call('POST', '/workspace/github', { token: 'github-token-0123456789', orgId: team });

  laptop = await startTestMachine(server, owner);
  const wanted = { repoUrl: REPOSITORY, startingRef: 'main', orgId: team };
  folder = (await owner.call('POST', `/machines/${laptop.id}/prepare-repo`, wanted)).body.path;

  const session = { name: 'Session', controlMode: 'open', approvalMode: 'off', orgId: team, visibility: 'team' };
  room = (await owner.call('POST', '/rooms', session)).body.id;
  // Both open the room before a role is changed. The editor keeps the role that this gives them,
  // which is enough to act in the folder; the viewer is then limited to reading.
  for (const person of [editor, viewer]) await person.call('POST', `/rooms/${room}/open`);
  await owner.call('PATCH', `/rooms/${room}/members/${viewer.id}`, { role: 'viewer' });
  // The agent comes last, since its seat needs the room, the laptop and the path of the clone.
  agent = await addAgent({ repoPath: folder });
});
afterAll(async () => {
  await laptop?.stop();
  await server?.close();
  github.stop();
});

async function addAgent(place: object): Promise<string> {
  const seat = {
    label: 'Agent',
    face: null,
    backend: 'codex',
    runtime: 'local',
    authMode: 'cli',
    modelId: 'auto',
    planMode: false,
    seedContext: false,
  };
  // The place is spread last, so a test can override any field of the seat, the machine included.
  const answer = await owner.call('POST', `/rooms/${room}/agents`, { ...seat, machineId: laptop.id, ...place });
  // Comparing the whole body, not just reading the id, makes a refused request fail here with the
  // server's answer in the output.
  expect(answer.body).toMatchObject({ id: expect.any(String) });
  return answer.body.id;
}

/**
 * Both helpers act as the editor unless told otherwise: a member of the room who doesn't own the
 * computer. That is the case in which approvals and lines in the chat come into play.
 */
const look = (what: string, who = editor) => who.call('GET', `/rooms/${room}/agents/${agent}/workspace/${what}`);
const act = (action: string, body?: object, who = editor) =>
  who.call('POST', `/rooms/${room}/agents/${agent}/workspace/git/${action}`, body);

/** What the agent's chat says by itself. */
const linesInChat = () =>
  messagesBefore(server.ctx.db, { roomId: room, agentId: agent }, null, 100).messages.flatMap(({ role, content }) =>
    role === 'system' ? content : [],
  );

/** A teammate's commit on the remote's main branch. */
function pushFromElsewhere(files: Record<string, string>): void {
  // The time in the name gives each call a clone of its own, as git won't clone into a folder that
  // already has content.
  const elsewhere = join(home.path, `elsewhere-${Date.now()}`);
  runGit(home.path, 'clone', '-q', `${REPOSITORY}.git`, elsewhere);
  commitFiles(elsewhere, 'Meanwhile', files);
  runGit(elsewhere, 'push', '-q', 'origin', 'main');
}

test('a repository is cloned for a new agent, onto a branch of its own', async () => {
  const { repoUrl, branch, startingRef } = preparedRepo(server.ctx.db, laptop.id, folder)!;
  expect({ repoUrl, startingRef }).toEqual({ repoUrl: REPOSITORY, startingRef: 'main' });
  // The branch that the server has noted for the folder has to be the one that is really checked
  // out.
  expect(runGit(folder, 'branch', '--show-current')).toBe(branch);
  expect((await look('git')).body).toMatchObject({ branch, changes: [], commits: [{ subject: 'Start' }] });
  // The stub knows no such repository. The failure has to come back as a 409 that names it, not as
  // a server error.
  const failed = await owner.call('POST', `/machines/${laptop.id}/prepare-repo`, {
    repoUrl: 'https://github.com/team/none',
  });
  expect(failed).toMatchObject({ status: 409, body: { error: expect.stringContaining('none') } });
});

test('a teammate reads the files of an agent on another computer', async () => {
  // Folders come before files here, whatever their names.
  expect((await look('files')).body.entries.map(({ name }: { name: string }) => name)).toEqual(['文書', 'README.md']);
  expect((await look(`file?path=${encodeURIComponent('文書/説明.txt')}`, viewer)).body).toMatchObject({
    content: 'Text\n',
  });
  // The search ignores case: "readme" finds README.md.
  expect((await look('search?q=readme')).body.matches).toEqual([{ path: 'README.md', type: 'file' }]);
  expect(await look('file?path=../../secret')).toMatchObject({
    status: 409,
    body: { error: 'Path is outside the repo' },
  });
});

test('changes are staged, committed, pushed and offered as a pull request', async () => {
  writeFileSync(join(folder, 'README.md'), 'Two\n');
  writeFileSync(join(folder, 'note.txt'), 'Note\n');
  expect((await act('stage', { paths: ['note.txt'] })).body.changes).toContainEqual(
    expect.objectContaining({ path: 'note.txt', staged: true }),
  );
  const { body: committed } = await act('commit', { message: 'Add a note', mode: 'staged' });
  // Mode "staged" takes in note.txt alone, so README.md is still listed as changed. The newest
  // commit comes first, and the empty object stands for the "Start" commit beneath it.
  expect(committed).toMatchObject({ changes: [{ path: 'README.md' }], commits: [{ subject: 'Add a note' }, {}] });
  expect((await look(`git/show?sha=${committed.commits[0].sha}`)).body).toMatchObject({
    diff: expect.stringContaining('+Note'),
    truncated: false,
  });
  // An empty path discards everything that is left, here the change to README.md. That is what
  // leaves the next commit with nothing to do.
  await act('discard', { path: '' });
  expect(await act('commit', { message: 'Again' })).toMatchObject({
    status: 409,
    body: { error: 'Nothing to commit' },
  });
  expect((await act('push')).body).toMatchObject({ ahead: 0, behind: 0 });

  const text = { title: 'A note', body: '' };
  const address = 'https://github.com/team/project/pull/1';
  expect((await act('pr', text)).body).toMatchObject({ prUrl: address });
  const { branch } = committed;
  expect(github.pulls).toMatchObject([{ author: 'team', ...text, head: branch, base: 'main' }]);
  // And not of whoever had the agent work.
  expect(server.ctx.db.prepare('SELECT person_id FROM pull_requests').pluck().all()).toEqual([editor.id]);

  // A pull request belongs to its branch; asking for the one that exists finds it.
  expect((await act('branch', { branch: 'other' })).body).toMatchObject({ branch: 'other' });
  expect((await look('git')).body.prUrl).toBeUndefined();
  await act('checkout', { branch });
  // The number in the address is still 1: a second request on the same branch returns the pull
  // request that exists and doesn't open another.
  expect((await act('pr', text)).body).toMatchObject({ prUrl: address });
  const agents = (await owner.call('GET', `/rooms/${room}/export`)).body.room?.agents;
  if (agents) expect(agents).toContainEqual(expect.objectContaining({ id: agent, branch, prUrl: address }));
});

test('a conflict with the integration branch is resolved from the panel', async () => {
  // This has to run before the next statement sets the integration branch; without one, a sync has
  // no target.
  expect(await act('sync')).toMatchObject({
    status: 409,
    body: { error: expect.stringContaining('no integration branch') },
  });
  server.ctx.db.prepare("UPDATE rooms SET integration_branch = 'main' WHERE id = ?").run(room);
  writeFileSync(join(folder, 'README.md'), 'Ours\n');
  await act('commit', { message: 'Ours' });
  // Ours and theirs both replace the single line of README.md, so git can't merge them by itself.
  // Fetching already names the file in conflict, before a sync has touched the folder.
  pushFromElsewhere({ 'README.md': 'Theirs\n' });
  expect((await act('fetch')).body).toMatchObject({ integrationBehind: 1, conflicts: ['README.md'] });

  // The sync answers 409 but leaves the merge open in the folder, with conflict markers in the
  // file, so that it can be resolved there.
  expect((await act('sync')).status).toBe(409);
  const stopped = (await look('git?fresh=1')).body;
  // The branch was pushed before, so its commits stay as they are.
  expect(stopped).toMatchObject({ mergeInProgress: true, rebaseInProgress: false, conflicts: ['README.md'] });
  expect(read(folder, 'README.md')).toContain('<<<<<<<');
  // Continuing is refused while the conflict stands. Writing the file and staging it is what marks
  // it as resolved for git.
  expect(await act('continue')).toMatchObject({ status: 409, body: { error: expect.stringContaining('Resolve') } });
  writeFileSync(join(folder, 'README.md'), 'Both\n');
  await act('stage', { paths: ['README.md'] });
  expect((await act('continue')).body).toMatchObject({ mergeInProgress: false, integrationBehind: 0, conflicts: [] });
  expect(read(folder, 'README.md')).toBe('Both\n');
});

test('where the room asks for it, a push to main and a loss of work wait for a decision', async () => {
  await owner.call('PATCH', `/rooms/${room}/settings`, { approvalMode: 'dangerous' });
  const page = await owner.socket({ roomId: room });
  /** Acts while somebody in the room decides. */
  const decided = async (approved: boolean, action: string, body?: object, meanwhile?: () => unknown) => {
    // The listener has to be in place before the action is sent, or the request for approval could
    // arrive unheard. The answer isn't awaited yet, because the server holds it back until
    // somebody decides; awaiting it here would hang the test.
    const asked = nextEvent<ToolApprovalRequest>(page, 'tool-approval-requested');
    const answer = act(action, body);
    const { id, toolName, detail, askedByName } = await asked;
    // Runs between the question and the approval, which lets a test change the folder under an
    // action that is about to be approved.
    await meanwhile?.();
    page.emit('tool-approval-decision', id, approved, null);
    return { ...(await answer), toolName, detail, askedByName };
  };
  const lines = linesInChat();
  writeFileSync(join(folder, 'README.md'), 'Unsaved\n');
  const lost = { toolName: 'git discard', detail: 'git restore "README.md"', askedByName: 'Editor' };
  let digest: AskDigest | undefined;
  const readDigest = async () => {
    digest = (await owner.call('GET', `/ask-nuvra/${team}/digest`)).body;
  };
  // The digest is read while the question is open, since it lists what waits for the owner. A
  // denial gives 403 and leaves the file as it was.
  expect(await decided(false, 'discard', { path: 'README.md' }, readDigest)).toMatchObject({ ...lost, status: 403 });
  expect(digest?.needsYou[0]?.title).toBe('Editor asks to use git discard in Session');
  expect(read(folder, 'README.md')).toBe('Unsaved\n');
  expect(await decided(true, 'discard', { path: 'README.md' })).toMatchObject({ ...lost, status: 200 });
  expect(read(folder, 'README.md')).not.toBe('Unsaved\n');
  writeFileSync(join(folder, 'README.md'), 'Unsaved\n');
  writeFileSync(join(folder, 'new.txt'), 'Never committed\n');
  // A file that git doesn't track can't be restored, so the card says "rm" to show that it will be
  // gone for good.
  expect(await decided(true, 'discard', { path: 'new.txt' })).toMatchObject({ detail: 'rm "new.txt"', status: 200 });
  // The approval covers README.md, the one change there was when the question was asked. late.txt
  // appears before the decision, so the discard would now take more than was approved; it is
  // refused with 409 and nothing is lost.
  const late = await decided(true, 'discard', {}, () => writeFileSync(join(folder, 'late.txt'), 'Never committed\n'));
  expect(late).toMatchObject({ detail: expect.stringMatching(/# README\.md$/), status: 409 });
  expect((await act('discard', { path: 'late.txt' }, owner)).status).toBe(200);
  // The cards have told the room about these actions already, so no line of their own is added to
  // the chat.
  expect(linesInChat()).toEqual(lines);
  // The host would only be asked to approve what they have just done.
  expect((await act('discard', { path: 'README.md' }, owner)).status).toBe(200);

  const { branch } = (await look('git')).body;
  await act('branch', { branch: 'fresh' });
  // Even with approvals on, pushing a branch other than main goes through at once. Only the push
  // from main, further down, waits for a decision.
  expect((await act('push')).status).toBe(200);
  await act('checkout', { branch: 'main' });
  await act('pull');
  expect(await decided(true, 'push')).toMatchObject({ detail: 'git push origin main', status: 200 });
  // The command is worked out again after the approval. As the checkout has changed the branch
  // meanwhile, it no longer matches what was approved, and the push is refused.
  const switched = await decided(true, 'push', {}, () => act('checkout', { branch }));
  expect(switched.body.error).toBe(
    `“git push origin main” was approved, and would be “git push origin ${branch}” by now. So nothing was done.`,
  );
  // Later tests act without anybody there to decide; with approvals left on, their requests would
  // wait.
  await owner.call('PATCH', `/rooms/${room}/settings`, { approvalMode: 'off' });
});

test('what somebody takes away or commits in another’s folder stands in the agent’s chat, unless a card tells of it', async () => {
  const change = (...names: string[]) => {
    for (const name of names) writeFileSync(join(folder, name), 'Changed\n');
  };
  const before = linesInChat().length;
  // Six changed files against a limit of five names in a line: README.md sorts behind the digits,
  // so it is the "1 more".
  change('README.md', '1.txt', '2.txt', '3.txt', '4.txt', '5.txt');
  await act('stash', { op: 'push' });
  await act('stash', { op: 'pop' });
  await act('stage', { paths: ['1.txt'] });
  await act('commit', { message: 'One', mode: 'staged' });
  await act('discard', { path: '2.txt' });
  // The owner discards the rest on their own computer, under their own agent, so no line appears.
  // Neither does one for the pop, the staging or the commit that fails next.
  await act('discard', { path: '' }, owner);
  expect(await act('commit', { message: 'Nothing' })).toMatchObject({ status: 409 });
  // The team's machine is nobody's, and the agent there still somebody's.
  const belongTo = server.ctx.db.prepare('UPDATE machines SET org_id = ? WHERE id = ?');
  belongTo.run(team, laptop.id);
  for (const person of [editor, owner]) {
    // The file is changed anew in each round, because the discard of the round before has restored
    // it. Of the two rounds only the editor's leaves a line, and without "on Owner’s computer",
    // since the machine now belongs to the team.
    change('README.md');
    await act('discard', { path: '' }, person);
  }
  belongTo.run(null, laptop.id);
  expect(linesInChat().slice(before)).toEqual([
    'Editor stashed on Owner’s computer: `1.txt`, `2.txt`, `3.txt`, `4.txt`, `5.txt` and 1 more.',
    'Editor committed on Owner’s computer: `1.txt`.',
    'Editor discarded on Owner’s computer: `2.txt`.',
    'Editor discarded: `README.md`.',
  ]);
});

test('who may look into an agent’s folder, and who may act there', async () => {
  // Three doors for each person: reading the folder, acting in it, and listing folders on the
  // machine itself. Sharing an agent's folder through the room doesn't open the rest of the
  // computer, so the last is 404 for everybody but its owner. A viewer gets 403 for acting, as
  // they know the room; for a stranger it doesn't exist.
  const statuses = async (who: TestPerson) => [
    (await look('git', who)).status,
    (await act('fetch', {}, who)).status,
    (await who.call('GET', `/machines/${laptop.id}/dirs`)).status,
  ];
  expect(await statuses(owner)).toEqual([200, 200, 200]);
  expect(await statuses(editor)).toEqual([200, 200, 404]);
  expect(await statuses(viewer)).toEqual([200, 403, 404]);
  expect(await statuses(stranger)).toEqual([404, 404, 404]);
});

test('an editor can’t approve their own git action, although they control no agent', async () => {
  const setMode = server.ctx.db.prepare('UPDATE rooms SET approval_mode = ? WHERE id = ?');
  setMode.run('all', room);
  const [own, host] = [await editor.socket({ roomId: room }), await owner.socket({ roomId: room })];
  const requested = nextEvent(own, 'tool-approval-requested');
  const acting = act('discard', {}, editor);
  const { id } = (await requested) as ToolApprovalRequest;
  const refusal = nextEvent(own, 'error');
  // The editor's window is sent the question too, but their approval is answered with an error. It
  // must not use up the request either: the action is still waiting, and it is the host's denial
  // that ends it.
  own.emit('tool-approval-decision', id, true, null);
  await refusal;
  host.emit('tool-approval-decision', id, false, null);
  expect((await acting).body.error).toContain('denied');
  setMode.run('off', room);
});

test('who has left the team takes their computer along', async () => {
  // The stranger never joined the team, so an agent moved to their machine is in the same position
  // as one whose owner has left. Both ways in, the HTTP route and the socket, have to refuse it.
  await playMachine(stranger, 'theirs');
  const move = server.ctx.db.prepare('UPDATE seats SET machine_id = ? WHERE id = ?');
  move.run('theirs', agent);
  expect(await look('git')).toMatchObject({ status: 409, body: { error: expect.stringContaining('has left') } });
  const window = await owner.socket({ roomId: room });
  const refusal = nextEvent(window, 'error');
  window.emit('request-diff', agent);
  expect(await refusal).toContain('has left');
  // The tests below need the agent back on the laptop.
  move.run(laptop.id, agent);
});

// "constructor" is a name that every plain object inherits, and it has to be as unknown as "wipe".
// A branch that begins with a dash would be read by git as an option. A title of spaces counts as
// none.
test.each([
  ['wipe', {}, 'Unknown git action'],
  ['constructor', {}, 'Unknown git action'],
  ['checkout', {}, 'The request has no valid “branch”.'],
  ['stash', { op: 'drop' }, 'The request has no valid “op”.'],
  ['checkout', { branch: '--orphan' }, 'Invalid branch name'],
  ['pr', { title: ' ' }, 'Give the pull request a title.'],
])('the git action %s with %j is refused', async (action, body, error) => {
  expect((await act(action, body)).body).toEqual({ error });
});

test('folders for a new agent are listed and picked on the machine', async () => {
  const { listing } = (await owner.call('GET', `/machines/${laptop.id}/dirs?path=${home.path}`)).body;
  expect(listing.entries).toContainEqual({ name: 'start', path: join(home.path, 'start'), isGitRepo: true });
  // A null path is a regular answer from a machine on which nothing was picked. The editor has no
  // computer at all, which is an error.
  expect((await owner.call('POST', '/workers/pick-folder', {})).body).toEqual({ path: null });
  expect((await editor.call('POST', '/workers/pick-folder', {})).body.error).toContain('None of your computers');
});

test('whoever can’t open a file reads its lines in no diff either, and still sees that it changed', async () => {
  // Nine equal lines against one new one keep the moved file similar enough for git to report a
  // rename. Its new name, moved.txt, doesn't look like that of a key file, so the old name has to
  // count as well. The quotes in the other name make git write that path in its escaped form.
  const secret = (change = '') => `${'PASSWORD=sesame\n'.repeat(9)}${change}`;
  const kept = { 'config/.env': secret(), 'server.pem': secret(), 'README.md': 'Before\n' };
  commitFiles(folder, 'Keys', kept);
  const { sha } = (await look('git')).body.commits[0];
  runGit(folder, 'mv', 'server.pem', 'moved.txt');
  writeFiles(folder, {
    'config/.env': secret('NEW=1\n'),
    'moved.txt': secret('NEW=1\n'),
    'config/"new".pem': secret(),
    'README.md': 'After\n',
  });

  const diffsFor = async (who: TestPerson) => {
    const window = await who.socket({ roomId: room });
    const asked = nextEvent<string>(window, 'diff-update');
    window.emit('request-diff', agent);
    await asked;
    // A fresh listener is needed for the live update, as the first one has been used up by the
    // answer to the request. Together with the two HTTP answers this covers four ways in which a
    // diff reaches a person.
    const live = nextEvent<string>(window, 'diff-update');
    refreshDiff(server.ctx, room, agent, 0);
    const panel = [await look('git', who), await look(`git/show?sha=${sha}`, who)].map(({ body }) => body.diff);
    return [...panel, await asked, await live];
  };
  const [whole, cut] = [await diffsFor(editor), await diffsFor(viewer)];
  const filesIn = (diff: string) => diff.match(/^diff --git .*/gm);
  // Only the lines of the key files are withheld. The headers match the editor's one by one, and
  // the change to README.md is still readable: "Before" in the commit, "After" in the working
  // folder.
  for (const [at, diff] of cut.entries()) {
    expect(whole[at]).toContain('sesame');
    expect(diff).not.toContain('sesame');
    expect(diff).toContain('Viewers can’t open files that hold keys.');
    expect(diff).toMatch(/^\+(Before|After)$/m);
    expect(filesIn(diff)).toEqual(filesIn(whole[at]!));
  }
  // .env, the renamed file, the new .pem and README.md. The fixed number also rules out that the
  // lists above were equal because both lacked a file.
  expect(filesIn(cut[0]!)).toHaveLength(4);
});

test('an agent’s diff goes to the windows that show it, and nowhere once none does', async () => {
  // Windows from earlier tests are still connected and may still show this agent's diff, which
  // would keep it being read after the last window here has hidden it.
  server.ctx.io.disconnectSockets();
  writeFiles(folder, { 'README.md': 'Shown\n' });
  const [shown, other] = [await editor.socket({ roomId: room }), await editor.socket({ roomId: room })];
  const heard: string[] = [];
  for (const [name, window] of Object.entries({ shown, other })) window.on('diff-update', () => heard.push(name));
  const ask = async (window: typeof shown) => {
    const answer = nextEvent(window, 'diff-update');
    window.emit('request-diff', agent);
    await answer;
  };
  const refreshed = async () => {
    // Waits for the server's own event, since a refresh that no window shows sends nothing that a
    // socket could hear. The diff is in the event's third argument.
    const read = once(server.ctx.events, 'git-read');
    refreshDiff(server.ctx, room, agent, 0);
    const [, , { diff }] = await read;
    return diff;
  };

  await ask(shown);
  expect(await refreshed()).toContain('diff --git');
  // Twice for one window: the answer to its request and then the refresh. The other window has
  // asked for nothing and hears nothing.
  await vi.waitFor(() => expect(heard).toEqual(['shown', 'shown']));
  shown.emit('hide-diff', agent);
  // Hiding gets no reply, so the refresh is repeated until the server has taken it in and reads an
  // empty diff.
  await vi.waitFor(async () => expect(await refreshed()).toBe(''));
  await ask(other);
  expect(heard.at(-1)).toBe('other');
  expect(heard.filter((name) => name === 'other')).toHaveLength(1);
});

test('a machine that is away is named as the reason', async () => {
  // This stops the laptop that the tests share, so it has to stay the last test.
  await laptop.stop();
  expect(await look('git')).toMatchObject({ status: 409, body: { error: expect.stringContaining('offline') } });
});
