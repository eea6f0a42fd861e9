/**
 * Apps, workers and their server are updated apart. As one connects, it names its generation and the oldest of the server with
 * which it still works. The first rises with what the other end may come to need, the second once that can't be done without.
 */
export const GENERATION = { generation: 1, needs: 0 };

/** Why a server can't work with whoever connects. Those that say nothing are from before there were generations. */
export function whyApart(theirs: { generation?: unknown; needs?: unknown }, ours = GENERATION): string | undefined {
  if (Number(theirs.generation ?? 0) < ours.needs) return 'This Nuvra is too old for its server. Update it to go on.';
  if (Number(theirs.needs ?? 0) > ours.generation) {
    return 'The server is too old for this Nuvra. Whoever runs it has to update it.';
  }
  return undefined;
}
