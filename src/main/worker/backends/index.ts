import { knownBackend } from '../../../common/agent-tools';
import type { AgentBackend, AgentBackendKind } from '../backend';
import { ClaudeCodeBackend } from './claude-code';
import { CodexBackend } from './codex';
import { CursorAgentBackend } from './cursor';
import { OpencodeBackend } from './opencode';

const BACKENDS: Record<AgentBackendKind, new () => AgentBackend> = {
  cursor: CursorAgentBackend,
  'claude-code': ClaudeCodeBackend,
  codex: CodexBackend,
  opencode: OpencodeBackend,
};

/** The backend for one run, of which it keeps what it has read. A kind that isn't known here runs as Cursor. */
export const getBackend = (kind?: AgentBackendKind): AgentBackend => new BACKENDS[knownBackend(kind)]();
