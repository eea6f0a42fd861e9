import { gitIfAny, queryGit } from './git';

/** Whether a name, such as "HEAD" or "refs/stash", stands for anything. */
export const refExists = async (folder: string, ref: string): Promise<boolean> =>
  (await gitIfAny(folder, ['rev-parse', '-q', '--verify', ref])) !== '';

/** The id of the commit that a name stands for, or nothing. */
export const commitAt = async (folder: string, name: string): Promise<string> =>
  (await gitIfAny(folder, ['rev-parse', '-q', '--verify', `${name}^{commit}`])).trim();

/** How many commits a range has, such as "HEAD", "--not", "--remotes". */
export const countCommits = async (folder: string, ...range: string[]): Promise<number> =>
  Number(await queryGit(folder, ['rev-list', '--count', ...range, '--']));

/** Whether `name` has every commit of `other`. */
export const contains = async (folder: string, name: string, other: string): Promise<boolean> =>
  (await countCommits(folder, other, '--not', name)) === 0;

/** All commits that the folder's own repository on GitHub has. Agents may have added other remotes. */
export const FROM_GITHUB = '--remotes=origin';
