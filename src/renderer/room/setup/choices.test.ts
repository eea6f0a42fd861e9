// @vitest-environment jsdom
import { expect, it, vi } from 'vitest';
import { crumbs } from './folder-crumbs';

const github = vi.hoisted(() => ({
  fetchWorkspaceGithub: vi.fn(),
  fetchWorkspaceGithubRepos: vi.fn(),
  fetchRepositories: vi.fn(),
}));
vi.mock('../../api/github', () => github);
const { filterAgentRepos, loadAgentRepoChoices, mergeAgentRepos } = await import('./repo-choices');

const repo = (name: string) => `https://github.com/${name}`;

it('offers each repository once, with what GitHub says of it', () => {
  const repos = mergeAgentRepos({
    github: [
      { url: repo('acme/zeta.git'), fullName: 'acme/zeta', private: true, defaultBranch: 'trunk' },
      { url: repo('Acme/alpha'), private: false },
      { url: '  ' },
    ],
    cursor: [{ url: repo('ACME/Zeta/') }, { url: repo('acme/only-cursor') }, { url: 'git@example.com:a/b' }],
  });
  expect(repos).toEqual([
    { url: repo('Acme/alpha'), fullName: 'Acme/alpha', private: false, defaultBranch: 'main', sources: ['github'] },
    {
      url: repo('acme/only-cursor'),
      fullName: 'acme/only-cursor',
      private: null,
      defaultBranch: 'main',
      sources: ['cursor'],
    },
    {
      url: repo('acme/zeta'),
      fullName: 'acme/zeta',
      private: true,
      defaultBranch: 'trunk',
      sources: ['github', 'cursor'],
    },
    expect.objectContaining({ fullName: 'git@example.com:a/b' }),
  ]);
  expect(filterAgentRepos(repos, ' ZETA ').map(({ fullName }) => fullName)).toEqual(['acme/zeta']);
  for (const end of ['.git', '/', '.git/']) expect(filterAgentRepos(repos, repo(`acme/zeta${end}`))).toHaveLength(1);
  expect(filterAgentRepos(repos, '  ')).toHaveLength(4);
});

it('says why the repositories of a connected GitHub are missing', async () => {
  github.fetchWorkspaceGithubRepos.mockRejectedValue(new Error('GitHub is down.'));
  github.fetchRepositories.mockResolvedValue([{ url: repo('acme/zeta') }]);
  github.fetchWorkspaceGithub.mockResolvedValue({ connected: true });
  const choices = await loadAgentRepoChoices({});
  expect(choices.error).toBe('GitHub is down.');
  expect(choices.repos).toHaveLength(1);

  github.fetchWorkspaceGithub.mockResolvedValue({ connected: false });
  expect((await loadAgentRepoChoices({})).error).toBe('');
});

it.each([
  ['/Users/ana/code', ['Users /Users', 'ana /Users/ana', 'code /Users/ana/code']],
  ['C:\\Users\\ana', ['C: C:\\', 'Users C:\\Users', 'ana C:\\Users\\ana']],
  ['d:/work', ['d: d:\\', 'work d:\\work']],
  ['/', []],
  ['', []],
])('leads back from %j', (path, parts) => {
  expect(crumbs(path).map(({ label, path }) => `${label} ${path}`)).toEqual(parts);
});
