import { chmodSync, lstatSync, readFileSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Machine } from '../../common/workspaces';
import { commitFiles, gitHome, makeRemote, makeRepo, runGit, writeFiles } from '../../main/worker/testing/git-fixture';
import { liveRunsOn } from '../runs/live-run';
import { startTestMachine, type TestMachine } from '../testing/machine';
import { enter, NEW_AGENT, playAgents } from '../testing/room';
import { startTestServer, type TestPerson, type TestServer } from '../testing/server';

const home = gitHome();
let server: TestServer;
let owner: TestPerson;
let laptop: TestMachine;
let room: string;

beforeAll(async () => {
  server = await startTestServer();
  owner = await server.person('Owner');
  laptop = await startTestMachine(server, owner);
  room = (await owner.call('POST', '/rooms', { name: 'Session', controlMode: 'open', approvalMode: 'off' })).body.id;
});
afterAll(async () => {
  await laptop?.stop();
  await server?.close();
});

/** The git panel of an agent that works in the folder. */
async function panel(folder: string, machineId = laptop.id) {
  const { body } = await owner.call('POST', `/rooms/${room}/agents`, {
    ...NEW_AGENT,
    machineId,
    repoPath: folder,
  });
  const git = `/rooms/${room}/agents/${body.id}/workspace/git`;
  return {
    look: () => owner.call('GET', `${git}?fresh=1`),
    act: (action: string, input: object = {}) => owner.call('POST', `${git}/${action}`, input),
  };
}

let count = 0;
const newFolder = () => join(home.path, `odd-${++count}`);
const START = { 'notes.txt': 'notes\n', 'app.ts': 'app\n', 'lib/util.ts': 'util\n' };

/** What a path holds: a file's text, a link's target, "folder" or null. */
function contentOf(folder: string, path: string): string | null {
  const found = lstatSync(join(folder, path), { throwIfNoEntry: false });
  if (!found) return null;
  return found.isDirectory() ? 'folder' : readFileSync(join(folder, path), 'utf8');
}

interface Case {
  arrange(folder: string): void;
  act: [action: string, input?: object];
  /** The sentence that the person reads; none where it goes well. */
  error?: RegExp;
  /** What stands in the folder afterwards. */
  left: Record<string, unknown>;
  /** What git says about it. */
  status?: string;
}

const nested = (folder: string) => makeRepo(folder, { 'own.txt': 'history\n' });

const DISCARDS: Record<string, Case> = {
  'a name with a blank at its end': {
    arrange: (folder) => writeFiles(folder, { 'notes.txt': 'work\n', 'notes.txt ': 'other\n' }),
    act: ['discard', { path: 'notes.txt ' }],
    left: { 'notes.txt': 'work\n', 'notes.txt ': null },
  },
  'a name in quotes': {
    arrange: (folder) => writeFiles(folder, { 'notes.txt': 'work\n', '"notes.txt"': 'other\n' }),
    act: ['discard', { path: '"notes.txt"' }],
    left: { 'notes.txt': 'work\n', '"notes.txt"': null },
  },
  'a name with a backslash': {
    arrange: (folder) => writeFiles(folder, { 'lib/util.ts': 'work\n', 'lib\\util.ts': 'other\n' }),
    act: ['discard', { path: 'lib\\util.ts' }],
    left: { 'lib/util.ts': 'work\n', 'lib\\util.ts': null },
  },
  'a name with a line break, and one that looks like an option': {
    arrange: (folder) => writeFiles(folder, { 'new/-rf': 'x', 'new/a\nb ü': 'x', '-n': 'work' }),
    act: ['discard', { path: 'new/' }],
    left: { new: null, '-n': 'work' },
  },
  'a new folder with a repository, a linked worktree and ignored files in it': {
    arrange(folder) {
      commitFiles(folder, 'Ignore', { '.gitignore': '.env\n' });
      writeFiles(folder, { 'new/a.txt': '', 'new/.env': 'secret' });
      nested(join(folder, 'new/clone'));
      runGit(folder, 'worktree', 'add', '-q', 'new/tree');
    },
    act: ['discard', { path: 'new/' }],
    left: { 'new/a.txt': null, 'new/.env': 'secret', 'new/clone/.git': 'folder', 'new/tree/app.ts': 'app\n' },
  },
  'a repository of its own': {
    arrange: (folder) => nested(join(folder, 'clone')),
    act: ['discard', { path: 'clone/' }],
    error: /“clone”.*other repositories stay/,
    left: { 'clone/own.txt': 'history\n' },
  },
  'a renamed file whose old name is a new file': {
    arrange(folder) {
      runGit(folder, 'mv', 'notes.txt', 'moved.txt');
      writeFiles(folder, { 'notes.txt': 'new\n' });
    },
    act: ['discard', { path: 'moved.txt' }],
    error: /“notes.txt” would be overwritten/,
    left: { 'notes.txt': 'new\n', 'moved.txt': 'notes\n' },
  },
  'a file whose name is a folder now': {
    arrange(folder) {
      rmSync(join(folder, 'notes.txt'));
      writeFiles(folder, { 'notes.txt/new.txt': 'new\n' });
    },
    act: ['discard', { path: 'notes.txt' }],
    error: /“notes.txt” would be overwritten/,
    left: { 'notes.txt/new.txt': 'new\n' },
  },
  'a file whose folder is a file now': {
    arrange(folder) {
      rmSync(join(folder, 'lib'), { recursive: true });
      writeFiles(folder, { lib: 'new\n' });
    },
    act: ['discard', { path: 'lib/util.ts' }],
    error: /“lib” would be overwritten/,
    left: { lib: 'new\n' },
  },
  'a file that was taken out of git and edited': {
    arrange(folder) {
      runGit(folder, 'rm', '-q', '--cached', 'notes.txt');
      writeFiles(folder, { 'notes.txt': 'work\n' });
    },
    act: ['discard', { path: 'notes.txt' }],
    left: { 'notes.txt': 'work\n' },
    status: ' M notes.txt',
  },
  'a file that became a link': {
    arrange(folder) {
      rmSync(join(folder, 'notes.txt'));
      symlinkSync('app.ts', join(folder, 'notes.txt'));
    },
    act: ['discard', { path: 'notes.txt' }],
    left: { 'notes.txt': 'notes\n', 'app.ts': 'app\n' },
    status: '',
  },
  'a file whose folder became a link to another one': {
    arrange(folder) {
      rmSync(join(folder, 'lib'), { recursive: true });
      writeFiles(folder, { 'new/util.ts': 'work\n' });
      symlinkSync('new', join(folder, 'lib'));
    },
    act: ['discard', { path: 'lib/util.ts' }],
    error: /“lib” would be overwritten/,
    left: { 'new/util.ts': 'work\n' },
  },
  'a file renamed to upper case, with new work under its old name': {
    arrange(folder) {
      runGit(folder, 'mv', 'notes.txt', 'NOTES.txt');
      writeFiles(folder, { 'notes.txt': 'work\n' });
    },
    act: ['discard', { path: 'NOTES.txt' }],
    error: /“notes.txt” would be overwritten/,
    left: { 'notes.txt': 'work\n' },
  },
  'everything, with another repository and an ignored file in it': {
    arrange(folder) {
      writeFiles(folder, { '.gitignore': '.env\n', 'new.txt': '', 'app.ts': 'work\n' });
      commitFiles(folder, 'Ignore', { '.gitignore': '.env\n' });
      writeFiles(folder, { '.env': 'secret', 'more.txt': '', 'app.ts': 'more\n' });
      runGit(folder, 'add', '--force', '.env');
      nested(join(folder, 'clone'));
    },
    act: ['discard', { path: '' }],
    left: { '.env': 'secret', 'more.txt': null, 'app.ts': 'work\n', 'clone/own.txt': 'history\n' },
    status: '?? clone/',
  },
  'everything, where a repository has taken the place of a file': {
    arrange(folder) {
      rmSync(join(folder, 'notes.txt'));
      nested(join(folder, 'notes.txt'));
      writeFiles(folder, { 'app.ts': 'work\n' });
    },
    act: ['discard', { path: '' }],
    error: /“notes.txt” would be overwritten/,
    left: { 'notes.txt/own.txt': 'history\n', 'app.ts': 'work\n' },
  },
  'everything, where git can’t tell what changed': {
    arrange(folder) {
      runGit(folder, 'submodule', '--quiet', 'add', nested(`${folder}-part`), 'part');
      runGit(folder, 'commit', '-qm', 'Part');
      renameSync(join(folder, '.git/modules'), join(folder, '.git/elsewhere'));
      writeFiles(folder, { 'app.ts': 'work\n', 'new.txt': 'new\n' });
    },
    act: ['discard', { path: '' }],
    error: /not a git repository: part/,
    left: { 'app.ts': 'work\n', 'new.txt': 'new\n', 'notes.txt': 'notes\n' },
  },
};

/** A clone of a remote's main branch, and what a teammate does to that branch. */
function cloned() {
  const name = `team/app-${++count}`;
  const start = makeRepo(newFolder(), START);
  makeRemote(home.path, name, start);
  const folder = newFolder();
  runGit(home.path, 'clone', '-q', `https://github.com/${name}.git`, folder);
  return {
    folder,
    remote: join(home.path, 'remotes', `${name}.git`),
    pushFromElsewhere(files: Record<string, string>, branch = 'main') {
      const elsewhere = newFolder();
      runGit(home.path, 'clone', '-q', '-b', branch, `https://github.com/${name}.git`, elsewhere);
      commitFiles(elsewhere, 'Theirs', files);
      runGit(elsewhere, 'push', '-q', 'origin', branch);
    },
  };
}

const UPDATES: Record<string, Case & { meanwhile?: Record<string, string> }> = {
  'a pull keeps what somebody changed in a merge commit': {
    arrange(folder) {
      runGit(folder, 'checkout', '-q', '-b', 'side');
      commitFiles(folder, 'Side', { 'side.txt': 'side\n' });
      runGit(folder, 'checkout', '-q', 'main');
      commitFiles(folder, 'Mine', { 'mine.txt': 'mine\n' });
      runGit(folder, 'merge', '-q', '--no-commit', 'side');
      commitFiles(folder, 'Merge', { 'side.txt': 'side, adapted\n' });
      runGit(folder, 'branch', '-q', '-D', 'side');
    },
    meanwhile: { 'theirs.txt': 'theirs\n' },
    act: ['pull'],
    left: { 'side.txt': 'side, adapted\n', 'theirs.txt': 'theirs\n' },
    status: '',
  },
  'the first pull of a repository that was empty': {
    arrange(folder) {
      runGit(folder, 'rm', '-rq', '.');
      runGit(folder, 'update-ref', '-d', 'HEAD');
    },
    act: ['pull'],
    left: { 'app.ts': 'app\n' },
    status: '',
  },
  'a pull replays commits that nobody else has': {
    arrange: (folder) => commitFiles(folder, 'Mine', { 'mine.txt': 'mine\n' }),
    meanwhile: { 'theirs.txt': 'theirs\n' },
    act: ['pull'],
    left: { 'mine.txt': 'mine\n', 'theirs.txt': 'theirs\n' },
    status: '',
  },
  'a pull spares a local settings file': {
    arrange(folder) {
      commitFiles(folder, 'Ignore', { '.gitignore': '.env\ndata/\n' });
      writeFiles(folder, { '.env': 'mine', 'data/a': 'mine' });
    },
    meanwhile: { '.env': 'theirs' },
    act: ['pull'],
    error: /“.env” would be overwritten/,
    left: { '.env': 'mine' },
  },
  'a pull that only moves forward spares it too': {
    arrange: (folder) => writeFiles(folder, { '.git/info/exclude': 'data/\n', 'data/local/a': 'mine' }),
    meanwhile: { 'data/local': 'theirs' },
    act: ['pull'],
    error: /“data\/local” would be overwritten/,
    left: { 'data/local/a': 'mine' },
  },
  'a settings file that was taken out of git here doesn’t stop a pull': {
    arrange(folder) {
      commitFiles(folder, 'Settings', { '.env': 'start' });
      runGit(folder, 'push', '-q', 'origin', 'main');
      runGit(folder, 'rm', '-q', '--cached', '.env');
      commitFiles(folder, 'Ignore', { '.gitignore': '.env\n' });
      writeFiles(folder, { '.env': 'mine' });
    },
    meanwhile: { 'theirs.txt': 'theirs\n' },
    act: ['pull'],
    left: { '.env': 'mine', 'theirs.txt': 'theirs\n' },
  },
  'a switch spares a local settings file': {
    arrange(folder) {
      runGit(folder, 'checkout', '-q', '-b', 'other');
      commitFiles(folder, 'Settings', { '.env': 'theirs' });
      runGit(folder, 'checkout', '-q', 'main');
      commitFiles(folder, 'Ignore', { '.gitignore': '.env\n' });
      writeFiles(folder, { '.env': 'mine' });
    },
    act: ['checkout', { branch: 'other' }],
    error: /overwritten by checkout:\s+\.env/,
    left: { '.env': 'mine' },
  },
  'a switch away from commits that are on no branch': {
    arrange(folder) {
      runGit(folder, 'checkout', '-q', '--detach');
      commitFiles(folder, 'Found', { 'found.txt': 'found\n' });
    },
    act: ['checkout', { branch: 'main' }],
    error: /^Create a branch first/,
    left: { 'found.txt': 'found\n' },
  },
  'a switch beside a repository of its own': {
    arrange(folder) {
      runGit(folder, 'branch', 'other');
      nested(join(folder, 'clone'));
    },
    act: ['checkout', { branch: 'other' }],
    left: { 'clone/own.txt': 'history\n' },
  },
  'a stash spares a file that has come to be ignored': {
    arrange(folder) {
      writeFiles(folder, { '.env': 'stashed' });
      runGit(folder, 'add', '.env');
      runGit(folder, 'stash', '-q');
      commitFiles(folder, 'Ignore', { '.gitignore': '.env\n' });
      writeFiles(folder, { '.env': 'mine' });
    },
    act: ['stash', { op: 'pop' }],
    error: /“.env” would be overwritten/,
    left: { '.env': 'mine' },
  },
  'a stash takes no merge apart': {
    arrange(folder) {
      runGit(folder, 'checkout', '-q', '-b', 'side');
      commitFiles(folder, 'Side', { 'side.txt': 'side\n' });
      runGit(folder, 'checkout', '-q', 'main');
      runGit(folder, 'merge', '-q', '--no-ff', '--no-commit', 'side');
    },
    act: ['stash', { op: 'push' }],
    error: /^Finish or abort the merge before stashing/,
    left: { 'side.txt': 'side\n', '.git/MERGE_HEAD': expect.any(String) },
  },
  'a stash takes no folder that has a file’s name': {
    arrange(folder) {
      rmSync(join(folder, 'notes.txt'));
      writeFiles(folder, { 'notes.txt/new.txt': 'new\n' });
    },
    act: ['stash', { op: 'push' }],
    error: /“notes.txt” has become a folder/,
    left: { 'notes.txt/new.txt': 'new\n' },
  },
  'a stash spares edits that git was told not to look at': {
    arrange(folder) {
      runGit(folder, 'update-index', '--assume-unchanged', 'notes.txt');
      writeFiles(folder, { 'notes.txt': 'mine\n', 'app.ts': 'work\n' });
    },
    act: ['stash', { op: 'push' }],
    error: /“notes.txt” was edited/,
    left: { 'notes.txt': 'mine\n', 'app.ts': 'work\n' },
  },
  'a commit of everything chooses no side of a picture in conflict': {
    arrange(folder) {
      runGit(folder, 'checkout', '-q', '-b', 'side');
      commitFiles(folder, 'Theirs', { 'logo.png': 'theirs\0' });
      runGit(folder, 'checkout', '-q', 'main');
      commitFiles(folder, 'Mine', { 'logo.png': 'mine\0' });
      expect(() => runGit(folder, 'merge', 'side')).toThrow();
    },
    act: ['commit', { message: 'Merge', mode: 'all' }],
    error: /^Git left “logo.png” as one side/,
    left: { 'logo.png': 'mine\0', '.git/MERGE_HEAD': expect.any(String) },
  },
  'a commit that a hook refuses leaves the selection as it was': {
    arrange(folder) {
      writeFiles(folder, { 'app.ts': 'staged\n', '.git/hooks/pre-commit': '#!/bin/sh\necho Untidy >&2; exit 1\n' });
      chmodSync(join(folder, '.git/hooks/pre-commit'), 0o755);
      runGit(folder, 'add', 'app.ts');
      rmSync(join(folder, 'notes.txt'));
      writeFiles(folder, { 'app.ts': 'later\n', 'new/a.txt': '' });
    },
    act: ['commit', { message: 'All', mode: 'all' }],
    error: /^Untidy$/,
    left: { 'app.ts': 'later\n' },
    status: 'MM app.ts\n D notes.txt\n?? new/',
  },
  'a commit of everything leaves out a repository of its own': {
    arrange(folder) {
      writeFiles(folder, { 'new/a\\b "c" ü.txt': 'new', 'app.ts ': 'new' });
      nested(join(folder, 'new/clone'));
      rmSync(join(folder, 'notes.txt'));
    },
    act: ['commit', { message: 'All', mode: 'all' }],
    left: { 'new/clone/own.txt': 'history\n' },
    status: '?? new/clone/',
  },
};

async function play(folder: string, { act, error, left, status }: Case): Promise<void> {
  const answer = await (await panel(folder)).act(...act);
  expect(answer.body.error ?? '').toMatch(error ?? /^$/);
  expect(Object.fromEntries(Object.keys(left).map((path) => [path, contentOf(folder, path)]))).toEqual(left);
  if (status !== undefined) expect(runGit(folder, 'status', '--porcelain')).toBe(status);
}

test.each(Object.entries(DISCARDS))('discarding %s', async (_, wanted) => {
  const folder = makeRepo(newFolder(), START);
  wanted.arrange(folder);
  await play(folder, wanted);
});

test.each(Object.entries(UPDATES))('%s', async (_, { meanwhile, ...wanted }) => {
  const { folder, pushFromElsewhere } = cloned();
  wanted.arrange(folder);
  if (meanwhile) pushFromElsewhere(meanwhile);
  await play(folder, wanted);
});

test('an update after a push merges, and a conflict in it is resolved in the panel', async () => {
  const { folder, remote, pushFromElsewhere } = cloned();
  runGit(folder, 'checkout', '-q', '-b', 'feature');
  commitFiles(folder, 'Mine', { 'app.ts': 'mine\n' });
  const { act, look } = await panel(folder);
  server.ctx.db.prepare("UPDATE rooms SET integration_branch = 'main' WHERE id = ?").run(room);
  await act('push');
  pushFromElsewhere({ 'app.ts': 'theirs\n' });
  expect((await act('sync')).body.error).toMatch('Merge conflict in app.ts');
  const resolvable = async () => (await look()).body.changes;
  expect((await look()).body).toMatchObject({ branch: 'feature', mergeInProgress: true, rebaseInProgress: false });
  expect(await resolvable()).toEqual([{ path: 'app.ts', status: 'UU', staged: true, version: expect.any(String) }]);
  expect((await act('stage', { paths: ['app.ts'] })).body.error).toMatch('Resolve the conflicts in app.ts');
  expect((await act('checkout', { branch: 'main' })).body.error).toMatch('abort the merge');
  writeFiles(folder, { 'app.ts': 'both\n' });
  expect(await resolvable()).toEqual([
    { path: 'app.ts', status: 'UU', staged: true, resolved: true, version: expect.any(String) },
  ]);
  await act('stage', { paths: ['app.ts'] });
  expect((await act('continue')).body).toMatchObject({ mergeInProgress: false, changes: [], integrationBehind: 0 });
  // Nothing that was pushed was made anew, so the next push is taken.
  expect((await act('push')).body).toMatchObject({ ahead: 0, behind: 0 });
  expect(runGit(remote, 'log', '--first-parent', '--format=%s', 'feature')).toMatch(/^Merge .*\nMine\nStart$/);

  pushFromElsewhere({ 'app.ts': 'again\n' });
  await act('sync');
  expect((await act('abort')).body).toMatchObject({ mergeInProgress: false, changes: [] });
  expect(contentOf(folder, 'app.ts')).toBe('both\n');
});

test.each([
  ['removed', 'Leave them out', { secret: null, 'theirs.txt': '', 'new.txt': 'new\n' }],
  ['removed', 'Keep them', { secret: 'secret\n', 'theirs.txt': '', 'new.txt': 'new\n' }],
  ['only made anew', '', { secret: 'secret\n', 'theirs.txt': '', 'new.txt': 'new\n' }],
])('a pull of commits that somebody has %s on GitHub: %s', async (what, answer, left) => {
  const { folder, remote } = cloned();
  commitFiles(folder, 'Secret', { secret: 'secret\n' });
  runGit(folder, 'push', '-q', 'origin', 'main');
  const elsewhere = newFolder();
  runGit(home.path, 'clone', '-q', remote, elsewhere);
  runGit(elsewhere, 'reset', '-q', '--hard', 'HEAD~1');
  commitFiles(elsewhere, 'Theirs', { 'theirs.txt': '' });
  if (!answer) runGit(elsewhere, 'cherry-pick', 'origin/main');
  runGit(elsewhere, 'push', '-q', '--force', 'origin', 'main');
  commitFiles(folder, 'New', { 'new.txt': 'new\n' });

  const { act } = await panel(folder);
  let { body } = await act('pull');
  if (answer) {
    expect(body).toMatchObject({
      code: 'needs_choice',
      error: expect.stringContaining('from origin/main that are still here: “Secret”.'),
    });
    const [question, ...answers] = body.error.split('\n');
    expect([contentOf(folder, 'theirs.txt'), answers]).toEqual([null, expect.arrayContaining([answer])]);
    ({ body } = await act('pull', { confirmed: [`${question} ${answer}`] }));
  }
  expect(body, what).toMatchObject({ changes: [], behind: 0 });
  expect(Object.fromEntries(Object.keys(left).map((path) => [path, contentOf(folder, path)]))).toEqual(left);
});

test('a worker that deletes more than it is asked to isn’t asked', async () => {
  const asked: { action: string }[] = [];
  const old = await playAgents(owner, 'old', {
    answers: {
      'worker:workspace-git-action': (request: { action: string }) => {
        asked.push(request);
        return { ok: true };
      },
    },
  });
  const { look, act } = await panel('/project', old.id);
  expect((await look()).body).toMatchObject({ branch: 'work' });
  expect((await act('discard', { path: 'new/' })).body.error).toMatch(/^Update Nuvra on Bolt[ \d]*’s machine first/);
  expect(asked).toEqual([]);

  // What may write over ignored files there is for the person to decide.
  for (const [action, input] of [
    ['pull', {}],
    ['checkout', { branch: 'work' }],
    ['stash', { op: 'pop' }],
  ] as const) {
    const { body } = await act(action, input);
    expect(body).toMatchObject({
      code: 'needs_confirmation',
      error: expect.stringMatching(/^Nuvra is out of date on /),
    });
    expect((await act(action, { ...input, confirmed: [body.error] })).body.error).toBeUndefined();
  }
  expect((await act('stash', { op: 'push' })).body.error).toBeUndefined();
  expect(asked.map(({ action }) => action)).toEqual(['pull', 'checkout', 'stash', 'stash']);
  const { machines } = (await owner.call('GET', '/machines')).body;
  expect(Object.fromEntries(machines.map(({ id, isOutdated }: Machine) => [id, isOutdated]))).toEqual({
    [laptop.id]: undefined,
    [old.id]: true,
  });
});

/** Has a run going: the agent's tool waits for nothing. */
async function letWork(agentId: string): Promise<void> {
  writeFiles(home.path, { '.local/bin/claude': '#!/bin/sh\nexec sleep 9999\n' });
  chmodSync(join(home.path, '.local/bin/claude'), 0o755);
  const { socket } = await enter(owner, room);
  socket.emit('plove-message', agentId, 'Work', null);
  await vi.waitUntil(() => liveRunsOn(server.ctx, laptop.id).length > 0);
}

test('what takes files away under an agent asks first, and a stash of another worktree too', async () => {
  const { folder } = cloned();
  const tree = newFolder();
  runGit(folder, 'worktree', 'add', '-q', '-b', 'other', tree);
  const [{ act }, other] = [await panel(folder), await panel(tree)];
  writeFiles(folder, { 'app.ts': 'mine\n' });
  const question = async (answer: ReturnType<typeof act>) => {
    const { body } = await answer;
    expect(body).toMatchObject({ code: 'needs_confirmation' });
    return body.error as string;
  };

  await act('stash', { op: 'push' });
  const where = await question(other.act('stash', { op: 'pop' }));
  expect(where).toBe(`This was stashed on main in ${folder}. Restore it here?`);
  expect(contentOf(tree, 'app.ts')).toBe('app\n');
  expect((await act('stash', { op: 'pop' })).body.error).toBeUndefined();
  await act('stash', { op: 'push' });
  await other.act('stash', { op: 'pop', confirmed: [where] });
  expect(contentOf(tree, 'app.ts')).toBe('mine\n');

  const seat = server.ctx.db.prepare<[string], { id: string }>('SELECT id FROM seats WHERE repo_path = ?').get(tree)!;
  await letWork(seat.id);
  for (const [action, input] of [
    ['discard', {}],
    ['stash', { op: 'push' }],
    ['checkout', { branch: 'main' }],
  ] as const) {
    expect(await question(other.act(action, input))).toMatch(/^Bolt[ \d]* is working in this folder\. /);
  }
  expect(contentOf(tree, 'app.ts')).toBe('mine\n');
  // One file is what the person pointed at.
  expect((await other.act('discard', { path: 'app.ts' })).body).toMatchObject({ changes: [] });
  writeFiles(tree, { 'new.txt': '' });
  const confirmed = [await question(other.act('discard'))];
  expect((await other.act('discard', { confirmed })).body).toMatchObject({ changes: [] });
});
