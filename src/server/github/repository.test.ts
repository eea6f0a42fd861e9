import { expect, test } from 'vitest';
import { repositoryOnGithub } from './repository';

test.each([
  ['https://github.com/team/app.git', 'team/app'],
  ['https://owner:token@github.com/team/app/', 'team/app'],
  ['git@github.com:team/app.git', 'team/app'],
  // A second account in SSH's settings, and GitHub's own way through a firewall.
  ['git@github.com-work:team/app.git', 'team/app'],
  ['ssh://git@ssh.github.com:443/team/app.git', 'team/app'],
  ['ssh://ssh.github.com:443/team/app.git', 'team/app'],
  ['https://github.com-work.example/team/app', null],
  ['git@gitlab.com:team/app.git', null],
  ['https://github.com/team/..', null],
])('%s is the repository %s on GitHub', (url, name) => {
  expect(repositoryOnGithub(url)).toBe(name);
});
