import type { ServerContext } from '../../core/app';
import { reindexMemory } from '../../memory/memory';
import { workQueue } from '../../memory/work-queue';
import { reindexMessage } from './captured';

interface UnspacedText {
  rowid: number;
  is_memory: number;
  seq: number;
  due_at: number;
}

/** Indexes anew, one after the other, the texts whose words older servers couldn't tell apart. */
export function reindexUnspacedTexts(ctx: ServerContext): () => void {
  const { db } = ctx;
  const next = () =>
    db.prepare<[], UnspacedText>('SELECT rowid, *, 0 AS due_at FROM unspaced_texts ORDER BY rowid LIMIT 1').get();
  return workQueue(ctx, next, async (_, { rowid, is_memory, seq }) => {
    // First, so that one that fails holds up no others.
    db.prepare('DELETE FROM unspaced_texts WHERE rowid = ?').run(rowid);
    (is_memory ? reindexMemory : reindexMessage)(db, seq);
  });
}
