/** The models that a room's agents can use: what is known at once, and what was heard within the last minutes. */

import { CLAUDE_MODELS, CODEX_MODELS } from '../../../common/agent-models';
import type { AgentBackendKind, ModelOption } from '../../../common/worker';
import { readStoredJson, writeStored } from '../../lib/page-storage';

const FALLBACK_MODELS: ModelOption[] = [{ id: 'auto', displayName: 'Auto' }];

const DEFAULT_OPENCODE_FREE_MODEL = 'opencode/glm-5.3-flash-free';

const SEEDS: Record<AgentBackendKind, ModelOption[]> = {
  cursor: FALLBACK_MODELS,
  'claude-code': CLAUDE_MODELS,
  codex: CODEX_MODELS,
  opencode: [{ id: DEFAULT_OPENCODE_FREE_MODEL, displayName: 'GLM 5.3 Flash (free)', free: true, group: 'Zhipu' }],
};

/** What an agent offers before its tool has been asked. */
export const seedModels = (backend: AgentBackendKind): ModelOption[] => SEEDS[backend] ?? FALLBACK_MODELS;

const TTL_MS = 10 * 60_000;
const STORAGE_PREFIX = 'plove-models:';

interface ModelCacheEntry {
  at: number;
  models: ModelOption[];
}

const cache = new Map<string, ModelCacheEntry>();
const isFresh = ({ at }: ModelCacheEntry) => Date.now() - at < TTL_MS;

function readEntry(key: string): ModelCacheEntry | null {
  const entry = readStoredJson(STORAGE_PREFIX + key, 'session') as ModelCacheEntry | null;
  return entry && Array.isArray(entry.models) && entry.models.length > 0 ? entry : null;
}

export function getCachedModels(key: string): ModelOption[] | null {
  const held = cache.get(key);
  if (held && isFresh(held)) return held.models;
  const stored = readEntry(key);
  if (!stored || !isFresh(stored)) return null;
  cache.set(key, stored);
  return stored.models;
}

export function setCachedModels(key: string, models: ModelOption[]): void {
  if (models.length === 0) return;
  const entry = { at: Date.now(), models };
  cache.set(key, entry);
  writeStored(STORAGE_PREFIX + key, JSON.stringify(entry), 'session');
}

/**
 * A browser opens six connections to a server, and a machine that doesn't answer may hold one for more than a minute. Each
 * agent on view has its machine asked for this list, for which nobody waits: half of the connections stay free.
 */
const MAX_ASKED = 3;

interface Turn {
  ask: () => Promise<unknown>;
  hasBegun?: true;
}

const turns = new Set<Turn>();

function endTurn(turn: Turn): void {
  turns.delete(turn);
  beginTurns();
}

function beginTurns(): void {
  for (const turn of [...turns].slice(0, MAX_ASKED)) {
    if (turn.hasBegun) continue;
    turn.hasBegun = true;
    void turn.ask().finally(() => endTurn(turn));
  }
}

/** Asks once it is the caller's turn, which the answer ends. */
export function askInTurn(ask: Turn['ask']): () => void {
  const turn: Turn = { ask };
  turns.add(turn);
  beginTurns();
  return () => endTurn(turn);
}
