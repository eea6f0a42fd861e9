import { listGit } from './git';

// git notes for each branch at which commits it has been, and what brought it there.

interface Move {
  sha: string;
  /** Such as "refs/remotes/origin/main". */
  ref: string;
  /** Such as "commit: Add a test". */
  why: string;
}

/** What the log says where a branch took over what it is to go on from. */
export const TAKE_OVER = { GIT_REFLOG_ACTION: 'take over' };

const MADE = /^(commit|cherry-pick|revert|am)\b|\((pick|reword|edit|squash|fixup|continue)\)|: Merge made by /;
const PUSHED = 'update by push';
const STARTED = /^(clone|branch: Created|take over)\b/;

/** All moves in this folder; those of each branch with the latest first. */
export async function readMoves(folder: string): Promise<Move[]> {
  const entries = await listGit(folder, ['log', '-g', '--all', '-z', '--format=%H%n%gD%n%gs', '--']);
  return entries.flatMap((entry) => {
    const [sha, selector, why = ''] = entry.split('\n');
    return sha && selector ? [{ sha, ref: selector.replace(/@\{[^}]*\}$/, ''), why }] : [];
  });
}

/** Whether a commit was made in this folder, or pushed from it. */
export const isMadeHere = (moves: Move[], sha: string): boolean =>
  moves.some((move) => move.sha === sha && (MADE.test(move.why) || move.why === PUSHED));

/** Whether a branch began with the commit here, as against one that somebody only looked at. */
export const hasStartedAt = (moves: Move[], branch: string, sha: string): boolean =>
  moves.some((move) => move.sha === sha && move.ref === `refs/heads/${branch}` && STARTED.test(move.why));

/**
 * The last of these commits that somebody else has taken out of a branch on GitHub with a forced push, and what stood
 * there then; nothing where the folder itself has pushed that.
 */
export function findTakenOut(
  moves: Move[],
  tracking: string,
  commits: Set<string>,
): { takenOut?: string; replacedBy?: string } {
  const ends = moves.filter(({ ref }) => ref === tracking);
  const at = ends.findIndex(({ sha }) => commits.has(sha));
  const next = ends[at - 1];
  return next && next.why !== PUSHED ? { takenOut: ends[at]!.sha, replacedBy: next.sha } : {};
}
