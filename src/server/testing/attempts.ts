import { expect } from 'vitest';
import type { Issue } from '../../common/issues';
import type { DeliveryWorld } from './deliveries';

/** The files of each new repository. */
export const START = { 'a.txt': 'one\ntwo\nthree\n' };

export interface Attempt {
  /** What the agent does in its folder. */
  does: string;
  /** Why nothing was delivered. Without it the issue is in review. */
  error?: RegExp;
  /** What the branch on GitHub has beside the files of the base; none where there is no such branch. */
  has?: Record<string, string>;
  /** What no commit of the branch may have. */
  never?: string;
  /** What the issue says of what was left out. */
  notes?: RegExp;
  /** What others have done on GitHub before. */
  meanwhile?: (repository: string, branch: string) => void;
  /** What the agent has printed. */
  prints?: string;
}

/** Has an agent make one attempt after the other at an issue, and checks what each of them leaves on GitHub. */
export async function playAttempts(world: DeliveryWorld, attempts: Attempt[]): Promise<void> {
  const { github } = world;
  if (!github.hasGit('team/library')) github.createRepository('team/library', { code: 'code\n' });
  const repository = world.repository();
  let issue: Issue | undefined;
  for (const { does, error, has, meanwhile, prints, never, notes } of attempts) {
    meanwhile?.(repository, issue?.branch ?? '');
    // One whose work is in review stays there when a further attempt fails.
    const failed = issue?.status === 'in_review' ? 'in_review' : 'failed';
    issue = await world.attempt(issue ?? repository, does);
    expect([issue.status, issue.error ?? ''], world.printed()).toEqual(
      error ? [failed, expect.stringMatching(error)] : ['in_review', ''],
    );
    if (prints !== undefined) expect(world.printed()).toContain(prints);
    if (has) expect(world.filesOn(repository, issue.branch!)).toEqual({ ...START, ...has });
    else if (!error?.source.includes('script')) expect(github.headOf(repository, issue.branch!)).toBe('');
    if (never) expect(github.git(repository, 'rev-list', issue.branch!, '--', never)).toBe('');
    if (notes) expect(issue.events).toContainEqual(expect.objectContaining({ message: expect.stringMatching(notes) }));
    // Nothing else was pushed anywhere.
    expect(world.filesOn(repository, 'main')).toEqual(START);
    expect(world.branchesOf(repository).filter((name) => name !== 'feature').length).toBeLessThanOrEqual(2);
    expect(world.branchesOf('team/library')).toEqual(['main']);
  }
}
