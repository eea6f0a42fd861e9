import { join } from 'node:path';
import { expect, it } from 'vitest';
import { commitFiles, gitHome, makeRemote, makeRepo, runGit, writeFiles } from '../testing/git-fixture';
import { getWorkspaceGit } from './git-snapshot';

const home = gitHome();
let clones = 0;

/** A clone on the branch "work", beside which there is the branch "other". */
function cloned(): string {
  const name = `team/app-${++clones}`;
  makeRemote(home.path, name, makeRepo(join(home.path, `start-${clones}`), { 'a.txt': 'one\n', 'b.txt': 'one\n' }));
  const folder = join(home.path, `clone-${clones}`);
  runGit(home.path, 'clone', '-q', `https://github.com/${name}.git`, folder);
  runGit(folder, 'branch', 'other');
  runGit(folder, 'switch', '-q', '-c', 'work');
  return folder;
}

const onOther = (folder: string, ...command: string[]) => {
  runGit(folder, 'switch', '-q', 'other');
  commitFiles(folder, 'Between', { 'b.txt': 'two\n' });
  runGit(folder, ...command);
  runGit(folder, 'switch', '-q', 'work');
};

it.each<[string, boolean, (folder: string, sha: string) => void]>([
  ['nowhere', true, () => {}],
  ['on a branch that was there before, as a copy', false, (folder, sha) => onOther(folder, 'cherry-pick', sha)],
  ['on a branch that was there before, merged', false, (folder, sha) => onOther(folder, 'merge', '-q', sha)],
  ['on a new branch', false, (folder, sha) => void runGit(folder, 'branch', 'new', sha)],
  [
    'only where its own branch was pushed',
    true,
    (folder, sha) => void runGit(folder, 'push', '-q', 'origin', `${sha}:refs/heads/work`),
  ],
  [
    'on another branch on GitHub',
    false,
    (folder, sha) => void runGit(folder, 'push', '-q', 'origin', `${sha}:refs/heads/theirs`),
  ],
])('a commit that was reset and stands %s is lost: %s', async (_, isLost, happen) => {
  const folder = cloned();
  commitFiles(folder, 'Mine', { 'a.txt': 'mine\n' });
  const sha = runGit(folder, 'rev-parse', '--short', 'HEAD');
  runGit(folder, 'reset', '-q', '--hard', 'HEAD~1');
  happen(folder, sha);
  const missing = { commits: [sha, 'abcdef1'], paths: [], ago: 60_000 };
  const { lost, kept } = await getWorkspaceGit({ repoPath: folder, missing });
  expect(lost).toEqual({ commits: isLost ? [sha] : [], paths: [] });
  // The other commit was never there.
  expect(kept).toEqual(isLost ? [] : [sha]);
});

it.each<[string, string[], (folder: string) => void]>([
  [
    'squashed on another branch, then reset',
    [],
    (folder) => {
      runGit(folder, 'switch', '-q', 'other');
      runGit(folder, 'merge', '-q', '--squash', 'work');
      commitFiles(folder, 'Both', { 'c.txt': 'more\n' });
      runGit(folder, 'switch', '-q', 'work');
      runGit(folder, 'reset', '-q', '--hard', 'HEAD~2');
    },
  ],
  [
    'amended in words and lines',
    [],
    (folder) => {
      writeFiles(folder, { 'a.txt': 'mine at last\n' });
      runGit(folder, 'commit', '-q', '-a', '--amend', '-m', 'In other words');
    },
  ],
  [
    'rebased onto others’ work on the same lines',
    [],
    (folder) => {
      runGit(folder, 'switch', '-q', 'other');
      commitFiles(folder, 'Theirs', { 'a.txt': 'theirs\n' });
      runGit(folder, 'switch', '-q', 'work');
      runGit(folder, 'rebase', '-q', '-X', 'theirs', 'other');
    },
  ],
  [
    'rebased without the first',
    ['First'],
    (folder) => void runGit(folder, 'rebase', '-q', '-X', 'theirs', '--onto', 'HEAD~2', 'HEAD~1'),
  ],
  [
    'reset to what was just fetched',
    ['First', 'Second'],
    (folder) => {
      runGit(folder, 'push', '-q', 'origin', 'other:main');
      runGit(folder, 'reset', '-q', '--hard', 'origin/main');
    },
  ],
])('of two commits that were %s, %j are lost', async (_, expected, happen) => {
  const folder = cloned();
  const subjects = new Map<string, string>();
  for (const [subject, text] of Object.entries({ First: 'mine', Second: 'mine too' })) {
    commitFiles(folder, subject, { 'a.txt': `${text}\n` });
    subjects.set(runGit(folder, 'rev-parse', '--short', 'HEAD'), subject);
  }
  happen(folder);
  const missing = { commits: [...subjects.keys()], paths: [], ago: 60_000 };
  const { lost } = await getWorkspaceGit({ repoPath: folder, missing });
  expect(lost!.commits.map((sha) => subjects.get(sha))).toEqual(expected);
});

it('an edit that was committed on another branch isn’t lost, a discarded one is', async () => {
  const folder = cloned();
  // A colleague’s work on the same file came along meanwhile.
  const elsewhere = join(home.path, 'elsewhere');
  runGit(home.path, 'clone', '-q', runGit(folder, 'remote', 'get-url', 'origin'), elsewhere);
  commitFiles(elsewhere, 'Theirs', { 'a.txt': 'theirs\n' });
  runGit(elsewhere, 'push', '-q', 'origin', 'main');
  runGit(folder, 'fetch', '-q');
  writeFiles(folder, { 'b.txt': 'mine\n' });
  runGit(folder, 'switch', '-q', 'other');
  runGit(folder, 'commit', '-q', '-a', '-m', 'Mine');
  runGit(folder, 'switch', '-q', 'work');
  const missing = { commits: [], paths: ['a.txt', 'b.txt'], ago: 60_000 };
  expect((await getWorkspaceGit({ repoPath: folder, missing })).lost).toEqual({ commits: [], paths: ['a.txt'] });
});
