import { describe, expect, it } from 'vitest';
import { assertGitBranchName, assertGitRef, assertRepoUrl } from './git-input';

describe('what git is handed', () => {
  it.each([
    ['https://github.com/team/app', 'https://github.com/team/app.git'],
    ['https://git.example.com:8443/team/app.git//', 'https://git.example.com:8443/team/app.git'],
    ['git@github.com:team/app.git', 'git@github.com:team/app.git'],
    ['ssh://git@example.com:22/team/app', 'ssh://git@example.com:22/team/app.git'],
  ])('knows the address %s', (url, address) => {
    expect(assertRepoUrl(url)).toBe(address);
  });

  it.each(['main', 'feature/a.b_c-1', '機能/検索', 'v1.0'])('takes the branch %s', (name) => {
    expect(assertGitBranchName(` ${name} `)).toBe(name);
    expect(assertGitRef(name)).toBe(name);
  });

  it.each(['', '-x', 'a..b', 'a/', 'a.lock', 'a@{1}', 'a b', 'a~1', '/a', 'a//b', `a\u0007`, 'a\ud800'])(
    'refuses "%s"',
    (name) => {
      expect(() => assertGitBranchName(name)).toThrow('Invalid branch name');
      expect(() => assertGitRef(name)).toThrow('Invalid branch or tag name');
    },
  );
});
