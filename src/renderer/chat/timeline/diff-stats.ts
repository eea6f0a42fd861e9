import type { ChatMessage } from '../../../common/chat';
import { type ChangedLines, changedLines, splitPatch } from '../../content/code/split-patch';
import { perMessage } from './per-message';

export interface TurnDiffStats extends ChangedLines {
  files: number;
}

const fileChanges = perMessage(({ id, diffPatch = '', canRevert }) =>
  splitPatch(diffPatch).map(({ path, patch }) => ({
    // A patch that names no file counts as a file of its own.
    file: patch.startsWith('diff --git a/') ? path : (/^diff --git .*/.exec(patch)?.[0] ?? id),
    // Early edits came with git's diff of the whole file, which holds those before them.
    isWhole: canRevert === undefined && /^index [0-9a-f]+\.\.[0-9a-f]+/m.test(patch),
    ...changedLines(patch),
  })),
);

/** A call whose change of a file wasn't taken back. */
export const isEdit = ({ diffPatch, reverted }: ChatMessage): boolean => Boolean(diffPatch && !reverted);

/** What the calls of one turn changed, all their edits added up. */
export function diffStats(calls: ChatMessage[]): TurnDiffStats {
  const byFile = new Map<string, ChangedLines>();
  for (const { file, isWhole, added, removed } of calls.flatMap((call) => fileChanges(call))) {
    const before = isWhole ? undefined : byFile.get(file);
    byFile.set(file, { added: added + (before?.added ?? 0), removed: removed + (before?.removed ?? 0) });
  }
  const stats = { files: byFile.size, added: 0, removed: 0 };
  for (const { added, removed } of byFile.values()) {
    stats.added += added;
    stats.removed += removed;
  }
  return stats;
}
