import { AGENT_TOOLS } from '../../common/agent-tools';
import type { AgentUsage } from '../../common/rooms';
import type { RunUsage } from '../../common/worker';
import type { Database } from '../core/database';
import { recordUsage } from '../keys/usage';
import { purposeOf } from './automation-terms';
import type { RunRow } from './run';

/**
 * Counts what a run took for its workspace, and answers it. Where the tool counts over its whole conversation, what the
 * run itself took is the difference.
 */
export function recordRunUsage(db: Database, run: RunRow, counted: RunUsage): AgentUsage {
  const before = AGENT_TOOLS[run.backend].countsConversation ? earlierUsage(db, run) : null;
  const own = (field: keyof NonNullable<RunUsage['ofHelpers']>) =>
    Math.max(0, counted[field] - (before?.[field] ?? 0) + (before?.ofHelpers?.[field] ?? 0));
  const usage: AgentUsage = {
    inputTokens: own('inputTokens'),
    outputTokens: own('outputTokens'),
    cacheReadTokens: own('cacheReadTokens'),
    cacheWriteTokens: own('cacheWriteTokens'),
    // Left out, the gauge would fall back on the sums.
    contextTokens: counted.contextTokens ?? 0,
    contextWindowTokens: counted.contextWindowTokens,
  };
  recordUsage(db, {
    orgId: run.org_id,
    personId: run.person_id,
    modelId: counted.modelId ?? run.model_id,
    backend: run.backend,
    surface: purposeOf(run),
    inputTokens: usage.inputTokens + usage.cacheReadTokens + usage.cacheWriteTokens,
    outputTokens: usage.outputTokens,
    costCents: Math.max(0, (counted.costUsd ?? 0) * 100),
  });
  return usage;
}

/** What the tool had counted when this run took its conversation up; null for a new one. */
function earlierUsage(db: Database, run: RunRow): RunUsage | null {
  if (!run.session_id) return null;
  const earlier = db
    .prepare<unknown[], { usage: string }>(
      `SELECT usage FROM runs WHERE room_id = ? AND agent_id = ? AND id <> ? AND usage IS NOT NULL
       ORDER BY started_at DESC, rowid DESC LIMIT 1`,
    )
    .get(run.room_id, run.agent_id, run.id);
  return earlier ? JSON.parse(earlier.usage) : null;
}
