import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, it } from 'vitest';
import { forgetEarlierTokens } from './earlier-tokens';
import { githubSignInEnv } from './git-credentials';
import { gitHome, makeRepo, read, runGit, writeFiles } from './testing/git-fixture';

const home = gitHome();
beforeAll(() => void runGit(home.path, 'config', '--global', 'credential.helper', 'store'));

it.each([
  { kept: 'https://x-access-token:gho%2f1@github.com', left: [] },
  { kept: 'https://x-access-token:ghp%2f1@github.com', left: ['https://x-access-token:ghp%2f1@github.com'] },
])('removes the files of tokens, and what git has copied from there, of $kept', async ({ kept, left }) => {
  const own = ['https://me:own@github.com', 'https://me:own@example.com'];
  writeFiles(home.path, {
    '.git-credentials': `${[...own, kept].join('\n')}\n`,
    '.config/plove/git-credentials': `${own[0]}\nhttps://x-access-token:gho%2F1@github.com\n`,
    '.config/plove/git-token-1': 'https://x-access-token:gho_2@github.com\n',
    '.config/plove/edits/1': 'an edit',
  });
  await forgetEarlierTokens();
  expect(read(home.path, '.git-credentials').trim().split('\n')).toEqual([...own, ...left]);
  expect(readdirSync(join(home.path, '.config/plove'))).toEqual(['edits']);
});

it('takes the file out of the settings of checkouts, of others once an agent’s git signs in there', async () => {
  const file = join(home.path, '.config/plove/git-credentials');
  const repos = ['work/agent', 'own'].map((name) => makeRepo(join(home.path, name), { 'a.txt': 'one\n' }));
  for (const repo of repos) {
    for (const helper of ['!true', `store --file=${file}`])
      runGit(repo, 'config', '--add', 'credential.helper', helper);
  }
  const helpers = () => repos.map((repo) => runGit(repo, 'config', '--local', '--get-all', 'credential.helper'));
  await forgetEarlierTokens(join(home.path, 'work'));
  expect(helpers()).toEqual(['!true', `!true\nstore --file=${file}`]);

  // git would write whatever worked there again.
  const env = { ...process.env, ...githubSignInEnv(home.path, 'gho_3') };
  const input = 'protocol=https\nhost=github.com\nusername=me\npassword=own\n\n';
  const approve = () => execFileSync('git', ['credential', 'approve'], { cwd: repos[1], env, input });
  approve();
  expect(helpers()).toEqual(['!true', '!true']);
  expect(existsSync(file)).toBe(false);

  // While one git holds the settings' lock, another one fails to write them.
  const touched = () => statSync(join(repos[1]!, '.git')).mtimeMs;
  const before = touched();
  approve();
  expect(touched()).toBe(before);
});
