/*
 * Covers which addresses count as a GitHub repository and that different spellings share one key.
 */
import { expect, it } from 'vitest';
import { githubRepoFullName, parseGithubHttpsRepo, repoKey } from './github-repo';

it.each([
  ['https://github.com/Acme/Widget', 'Acme/Widget'],
  ['  HTTPS://GitHub.com/Acme/Widget.GIT ', 'Acme/Widget'],
  ['https://github.com/Acme/Widget/', 'Acme/Widget'],
  ['https://github.com/Acme/Widget.git/', 'Acme/Widget'],
  ['https://github.com/Acme/Widget/tree/main', null],
  ['https://github.com/Acme', null],
  ['http://github.com/Acme/Widget', null],
  ['https://github.com.example.com/Acme/Widget', null],
  ['git@github.com:Acme/Widget.git', null],
  ['Acme/Widget', null],
  ['', null],
])('reads %j as %j', (url, fullName) => {
  expect(githubRepoFullName(url)).toBe(fullName);
  // A null name stays null through &&, so each refused address is checked against both functions.
  expect(parseGithubHttpsRepo(url)).toBe(fullName && `https://github.com/${fullName}`);
});

it('has one key for each repository, however its address is written', () => {
  // They differ in case, the .git ending, a closing slash and outer spaces.
  const ways = [
    'https://github.com/Acme/Widget',
    'https://GITHUB.com/acme/widget.git',
    ' https://github.com/acme/Widget/',
  ];
  expect(new Set(ways.map(repoKey)).size).toBe(1);
  // Other addresses are only trimmed and put in lower case.
  expect(repoKey(' git@Example.com:A/B ')).toBe('git@example.com:a/b');
});
