import type { AgentBackendKind } from '../../common/agent-tools';
import { posixShellQuote } from './process';

/** Linux takes no longer argument than 128 KB. */
const MAX_ARGUMENT_BYTES = 100_000;

/**
 * How a tool gets its prompt. npm installs programs as command files on Windows, and those take neither a line break in
 * an argument nor more than 8 KB in all of them.
 */
export function promptDelivery(
  kind: AgentBackendKind,
  prompt: string,
  platform = process.platform,
): 'argument' | 'input' | 'file' {
  // It hands an argument on in quotation marks, and fails over "2".
  if (kind === 'opencode') return 'input';
  if (platform === 'win32') return kind === 'cursor' ? 'file' : 'input';
  return Buffer.byteLength(posixShellQuote(prompt)) > MAX_ARGUMENT_BYTES ? 'file' : 'argument';
}
