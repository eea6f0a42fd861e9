import { queryGit } from './git';

interface Worktree {
  path: string;
  branch?: string;
}

/** The worktree that a folder lies in and the others of its repository, wherever those are. */
export async function readWorktrees(folder: string): Promise<{ here: string; others: Worktree[] }> {
  const here = (await queryGit(folder, ['rev-parse', '--show-toplevel'])).replace(/\n$/, '');
  const list = await queryGit(folder, ['worktree', 'list', '--porcelain']);
  const worktrees = list.split('\n\n').flatMap((entry): Worktree[] => {
    const path = /^worktree (.+)$/m.exec(entry)?.[1];
    return path ? [{ path, branch: /^branch refs\/heads\/(.+)$/m.exec(entry)?.[1] }] : [];
  });
  return { here, others: worktrees.filter(({ path }) => path !== here) };
}
