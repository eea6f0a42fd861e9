import type { GitChange } from './worker';

const isNew = ({ status }: GitChange) => /^(\?\?|A[MD]?)$/.test(status);

/** Whether no commit has what stands at a path: nothing brings it back. One that was only taken out of git is listed twice. */
export const isNewFile = (changes: GitChange[], path: string): boolean => {
  const rows = changes.filter((change) => change.path === path);
  return rows.length > 0 && rows.every(isNew);
};

/** The paths of changes, with those first that no commit has. */
export const newFirst = (changes: GitChange[]): string[] => [
  ...new Set(changes.toSorted((a, b) => Number(isNew(b)) - Number(isNew(a))).map(({ path }) => path)),
];
