import { useLayoutEffect, useMemo, useRef, useState } from 'react';
import type { PromoteTarget, Wordings } from '../../../common/api/memory';
import { isFailure } from '../../../common/failure-codes';
import type { MemoryItem, SimilarMemoryHit } from '../../../common/memory';
import { getMemory, memoryAction, promoteMemory, updateMemory } from '../../api/memories';
import { useConfirm } from '../../kit/use-confirm';
import { useActions } from '../../lib/use-action';

type OnMemory = (memory: MemoryItem) => void;

/** A proposal as it was on screen, with the others that go with the decision. */
export type ReadProposal = Pick<MemoryItem, 'id' | 'updatedAt'> & { wordings?: Pick<MemoryItem, 'id'>[] };

/** Its own id first. */
export const wordingIdsOf = ({ id, wordings = [] }: Pick<ReadProposal, 'id' | 'wordings'>): string[] => [
  id,
  ...wordings.map((wording) => wording.id),
];

const asRead = ({ updatedAt: version, wordings }: ReadProposal): Wordings => ({
  version,
  wordingIds: wordings?.map(({ id }) => id),
});

/**
 * Curates single memories. No operation rejects: a failure ends in `error`. They stay the same functions for one
 * workspace.
 */
export function useMemoryActions(orgId: string, onChanged: OnMemory) {
  const { run: act, pending, error } = useActions(orgId);
  const { ask } = useConfirm();
  const [decided, setDecided] = useState<readonly string[]>([]);
  const latestOnChanged = useRef(onChanged);
  useLayoutEffect(() => {
    latestOnChanged.current = onChanged;
  });

  const operations = useMemo(() => {
    /** Answers whether nothing was done because the memory reads otherwise by now. */
    const run = async (id: string, request: () => Promise<MemoryItem>, onDone?: OnMemory): Promise<boolean> => {
      if (!orgId) return false;
      let isChanged = false;
      const unlessChanged = () =>
        request().catch((failure) => {
          // The drawer shows what it says now, and why.
          isChanged = isFailure(failure, 'memory_changed');
          if (!isChanged) throw failure;
          return null;
        });
      await act(id, 'Action failed', unlessChanged, (memory) => memory && (onDone ?? latestOnChanged.current)(memory));
      return isChanged;
    };
    const archiveIf = async (id: string, title: string, action: string, onDone?: OnMemory) => {
      if (await ask({ title, action, danger: true })) await run(id, () => memoryAction(orgId, id, 'archive'), onDone);
    };
    return {
      pin: ({ id }: MemoryItem, pinned: boolean) => run(id, () => updateMemory(orgId, id, { pinned })),
      archive: ({ id, title }: MemoryItem) =>
        archiveIf(id, `Archive “${title}”? It will stop appearing in agent runs.`, 'Archive'),
      /** Archives what was learned. `onDone` stands in for `onChanged`. */
      forget: ({ id, title }: MemoryItem, onDone: OnMemory) =>
        archiveIf(id, `Forget “${title}”? Agents will stop using it and it won't be re-learned.`, 'Forget', onDone),
      accept: (memory: ReadProposal, replaced?: SimilarMemoryHit) =>
        run(memory.id, () =>
          memoryAction(orgId, memory.id, 'accept', {
            ...asRead(memory),
            ...(replaced && { supersedesId: replaced.memoryId, supersedesVersion: replaced.updatedAt }),
          }),
        ),
      reject: (memory: MemoryItem) =>
        run(memory.id, async () => {
          const rejected = await memoryAction(orgId, memory.id, 'reject', asRead(memory));
          setDecided((all) => [...all, ...wordingIdsOf(memory)]);
          return rejected;
        }),
      promote: ({ id, updatedAt: version }: MemoryItem, target: PromoteTarget) =>
        run(id, () => promoteMemory(orgId, id, { ...target, version })),
      /** Lists carry only a preview of the content. */
      loadWhole: ({ id }: MemoryItem, onLoaded: OnMemory) => run(id, () => getMemory(orgId, id), onLoaded),
    };
  }, [orgId, ask, act]);

  return { pending, error, decided, ...operations };
}
