import type { AgentBackend, AgentBackendKind } from '../backend';
import { ClaudeCodeBackend } from './claude-code';
import { CodexBackend } from './codex';
import { taggedCursorBackend } from './cursor';
import { OpencodeBackend } from './opencode';

/** The backend for one run: most keep what they have read of it. A kind that is not known here runs as Cursor. */
export function getBackend(kind: AgentBackendKind): AgentBackend {
  switch (kind) {
    case 'claude-code':
      return new ClaudeCodeBackend();
    case 'codex':
      return new CodexBackend();
    case 'opencode':
      return new OpencodeBackend();
    default:
      return taggedCursorBackend;
  }
}
