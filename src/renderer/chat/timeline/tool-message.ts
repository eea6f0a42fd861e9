/** What a tool call's message tells of it: the kind of work, the file, a title and the size of its change. */
import type { ChatMessage } from '../../../common/chat';
import { parseObject } from '../../../common/tool-detail';
import { lastSegment } from '../../content/code/highlight-language';

export type ToolCategory = 'todo' | 'edit' | 'search' | 'read' | 'terminal' | 'other';

type ToolCall = Pick<ChatMessage, 'toolName' | 'content' | 'diffPatch' | 'todos'>;

const EDITS = /^(write|edit|strreplace|searchreplace|delete|applypatch|create|updatefile)/i;

const CATEGORY_OF = new Map<string, ToolCategory>([
  ...['grep', 'grepsearch', 'glob', 'globsearch', 'search', 'semsearch', 'find', 'list', 'ls', 'rg'].map(
    (name) => [name, 'search'] as const,
  ),
  ...['websearch', 'webfetch'].map((name) => [name, 'search'] as const),
  ...['read', 'readfile', 'cat', 'open', 'fetch', 'readlints'].map((name) => [name, 'read'] as const),
  ...['shell', 'terminal', 'bash', 'command', 'exec', 'run'].map((name) => [name, 'terminal'] as const),
]);

/** The name without the "ToolCall" that some tools put after it. */
export const normalizeToolName = (name?: string): string => name?.replace(/toolcall$/i, '') || 'tool';

const isEditTool = (name?: string): boolean => EDITS.test(normalizeToolName(name));
export const isTodoTool = (name?: string): boolean => /todo/i.test(normalizeToolName(name));

export function toolCategoryFor(call: ToolCall): ToolCategory {
  if (isTodoTool(call.toolName) || call.todos?.length) return 'todo';
  if (isEditTool(call.toolName) || call.diffPatch) return 'edit';
  const compact = normalizeToolName(call.toolName)
    .toLowerCase()
    .replace(/[\s_-]/g, '');
  return CATEGORY_OF.get(compact) ?? 'other';
}

/** What a call began with. Once it has a result, the two may stand merged in one line of JSON. */
function startOf(content: string): string {
  const merged = parseObject(content);
  if (!merged) return content;
  return [merged.file_path, merged.filePath, merged.path, merged.input].find((text) => typeof text === 'string') ?? '';
}

/** The file that a call was about, as far as its change or its one-line detail names one. */
export function resolveToolPath({ diffPatch = '', content }: ToolCall): string | undefined {
  const named =
    /^diff --git a\/(.+?) b\//m.exec(diffPatch) ??
    /^\+\+\+ b\/(.+)/m.exec(diffPatch) ??
    /^--- a\/(.+)/m.exec(diffPatch);
  if (named) return named[1];
  const detail = startOf(content.trim());
  if (!detail || /[\r\n]/.test(detail)) return undefined;
  return /[/\\]|\.[\w-]+$/.test(detail) ? detail : undefined;
}

export function toolFileLabel(call: ToolCall): string {
  const path = resolveToolPath(call);
  return path ? lastSegment(path) : 'file';
}

export function toolCallTitle(call: ToolCall): string {
  const edits = toolCategoryFor(call) === 'edit' || Boolean(call.diffPatch);
  const path = edits && resolveToolPath(call);
  return path ? lastSegment(path) : normalizeToolName(call.toolName);
}
