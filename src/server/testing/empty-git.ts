/** What a played machine tells of a checkout in which nothing has changed. */
export const EMPTY_GIT = {
  branch: 'work',
  changes: [],
  diff: '',
  diffTruncated: false,
  commits: [],
  ahead: null,
  behind: null,
  upstream: null,
  stashCount: 0,
  rebaseInProgress: false,
  integrationBranch: null,
  integrationBehind: null,
  conflicts: [],
  branches: ['work'],
};
