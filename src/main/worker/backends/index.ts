import { knownBackend } from '../../../common/agent-tools';
import type { AgentBackend, AgentBackendKind } from '../backend';
import { ClaudeCodeBackend } from './claude-code';
import { CodexBackend } from './codex';
import { taggedCursorBackend } from './cursor';
import { OpencodeBackend } from './opencode';

/** Most keep what they have read of a run, so each run gets a new one. */
const BACKENDS: Record<AgentBackendKind, () => AgentBackend> = {
  cursor: () => taggedCursorBackend,
  'claude-code': () => new ClaudeCodeBackend(),
  codex: () => new CodexBackend(),
  opencode: () => new OpencodeBackend(),
};

/** The backend for one run. A kind that isn't known here runs as Cursor. */
export const getBackend = (kind?: AgentBackendKind): AgentBackend => BACKENDS[knownBackend(kind)]();
