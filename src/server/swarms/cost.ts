import type { RunUsage } from '../../common/worker';
import type { Database } from '../core/database';

/** Dollars per million tokens, for tools that report no cost. */
const PRICES = { input: 3, cached: 0.3, output: 15 };
const CHARACTERS_PER_TOKEN = 4;

export const dollars = (amount: number) => `$${amount.toFixed(2)}`;

/** The characters of a run's prompt and transcript; `written` are the model's own words. */
export interface RunSize {
  read: number;
  written: number;
  hasAnswered: number;
}

export const runSize = (db: Database, runId: string) =>
  db
    .prepare<[string], RunSize>(
      `SELECT total(size) FILTER (WHERE role <> 'assistant') AS read, total(size) FILTER (WHERE role = 'assistant') AS written,
         total(role = 'tool') > 0 AS hasAnswered
       FROM (SELECT body ->> '$.role' AS role, length(body ->> '$.content') + ifnull(length(body ->> '$.thinking'), 0) AS size
             FROM messages WHERE run_id = ?)`,
    )
    .get(runId)!;

/** What the tool reported, else what its tokens cost, else what its characters would as tokens. */
export function costOf(usage: RunUsage | undefined, size: Omit<RunSize, 'hasAnswered'>) {
  const counted = usage && {
    input: usage.inputTokens + usage.cacheWriteTokens,
    cached: usage.cacheReadTokens,
    output: usage.outputTokens,
  };
  const { input, cached, output } =
    counted && counted.input + counted.cached + counted.output > 0
      ? counted
      : { input: size.read / CHARACTERS_PER_TOKEN, cached: 0, output: size.written / CHARACTERS_PER_TOKEN };
  const listed = (input * PRICES.input + cached * PRICES.cached + output * PRICES.output) / 1e6;
  return {
    usd: usage?.costUsd && usage.costUsd > 0 ? usage.costUsd : listed,
    tokens: Math.ceil(input + cached + output),
  };
}
