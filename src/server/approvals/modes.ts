import { READING_TOOL } from '../../common/gated-tools';
import type { GateFolders } from '../../common/worker';
import type { LocalCall } from './danger';
import { staysInOwnFolders } from './folders';

export const ONLY_SUGGESTS =
  'This automation only reads and suggests, so that wasn’t done. Recommend it in your result.';
export const TOO_DANGEROUS =
  'An automation that asks first doesn’t do that by itself, so it wasn’t done. Don’t try it another way: say so in your result.';
export const FOREIGN_SERVER =
  'This automation can’t use the tool servers of this computer. Look for the service with search_tools.';

export const isServerTool = (tool: string) => tool.startsWith('mcp__');
export const isOurServerTool = (tool: string) => /^mcp__plove_(room|hub)__/.test(tool);

const LITERAL = /'[^']*'|"[^"$`\\!]*"/g;
const SHELL_SIGN = /[;&|<>$`\\*?~(){}[\]!#'"\r\n]/;

/** Whether a call only reads in the agent's own folders. Codex reads files by command, so a plain one counts. */
export function onlyReadsOwn(tool: string, call: LocalCall, folders: GateFolders, realPaths: string[] = []): boolean {
  if (READING_TOOL.test(tool)) return staysInOwnFolders(call, folders);
  const command = call.command.trim();
  const isPlain = /^(cat|head|ls)( |$)/.test(command) && !SHELL_SIGN.test(command.replace(LITERAL, 'x'));
  if (!isPlain || call.commands?.length !== 1) return false;
  return staysInOwnFolders({ ...call, paths: ['.', ...call.commands[0]!.args, ...realPaths] }, folders);
}
