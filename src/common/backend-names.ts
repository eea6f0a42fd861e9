/*
 * Names each backend for people; `Record` demands an entry for every kind.
 */
import type { AgentBackendKind } from './worker';

export const BACKEND_NAMES: Record<AgentBackendKind, string> = {
  cursor: 'Cursor',
  'claude-code': 'Claude Code',
  codex: 'Codex',
  opencode: 'OpenCode',
};
