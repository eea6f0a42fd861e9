import type { AgentBackendKind } from '../../common/agent-tools';
import { posixShellQuote } from './process';

/** Linux takes no longer argument than 128 KB. */
const MAX_ARGUMENT_BYTES = 100_000;

/** Which tools read their prompt from standard input when no argument holds one. */
const READS_INPUT: Record<AgentBackendKind, boolean> = {
  cursor: false,
  'claude-code': true,
  codex: true,
  opencode: true,
};

/**
 * How a tool gets its prompt. npm installs programs as command files on Windows, and those take neither a line break in
 * an argument nor more than 8 KB in all of them.
 */
export function promptDelivery(
  kind: AgentBackendKind,
  prompt: string,
  platform = process.platform,
): 'argument' | 'input' | 'file' {
  // As an argument "2" is a number to it, and it fails over that.
  if (kind === 'opencode' && prompt.trim() && Number.isFinite(Number(prompt))) return 'input';
  if (platform === 'win32') return READS_INPUT[kind] ? 'input' : 'file';
  return Buffer.byteLength(posixShellQuote(prompt)) > MAX_ARGUMENT_BYTES ? 'file' : 'argument';
}
