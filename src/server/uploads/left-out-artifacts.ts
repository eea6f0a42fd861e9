import { nameSome } from '../../common/names';
import type { ServerContext } from '../core/app';
import { transaction } from '../core/transaction';
import { addMessage } from '../runs/messages';
import type { RunRow } from '../runs/run';

const MAX_NAMED = 10;

/** The paths that weren't copied, by the reason. */
export type LeftOut = Map<string, string[]>;

/** Says in the chat what wasn't copied. A file is named once for as long as it stays left out. */
export function reportLeftOut(ctx: ServerContext, run: RunRow, leftOut: LeftOut): void {
  const { db } = ctx;
  transaction(ctx, () => {
    const before = db
      .prepare<[string], { path: string }>('DELETE FROM artifacts_left_out WHERE agent_id = ? RETURNING path')
      .all(run.agent_id);
    const named = new Set(before.map(({ path }) => path));
    const insert = db.prepare('INSERT OR IGNORE INTO artifacts_left_out (agent_id, path) VALUES (?, ?)');
    const sentences: string[] = [];
    for (const [reason, paths] of leftOut) {
      for (const path of paths) insert.run(run.agent_id, path);
      const fresh = paths.filter((path) => !named.has(path));
      if (fresh.length > 0) sentences.push(`Not copied to Artifacts (${reason}): ${nameSome(fresh, MAX_NAMED)}.`);
    }
    if (sentences.length === 0) return;
    addMessage(ctx, { roomId: run.room_id, agentId: run.agent_id, role: 'system', content: sentences.join(' ') });
  });
}
