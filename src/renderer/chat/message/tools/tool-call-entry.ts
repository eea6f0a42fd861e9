/** A tool message as the timeline shows it: title, caption, input and output. */

import type { ChatMessage } from '../../../../common/chat';
import { withoutShell } from '../../../../common/handed-command';
import { INTEGRATION_CATALOG } from '../../../../common/integration-catalog';
import { isRecord } from '../../../../common/json-record';
import { subjectIn } from '../../../../common/tool-detail';
import { PLOVE_HUB_PROVIDER } from '../../../../common/tool-names';
import { PRODUCT_DISPLAY_NAME } from '../../../kit/brand/logo';
import { withoutTerminalCodes } from '../../../lib/terminal-codes';
import { perMessage } from '../../timeline/per-message';
import type { ToolsEntry } from '../../timeline/timeline';
import {
  normalizeToolName,
  resolveToolPath,
  toolCallTitle,
  toolCategoryFor,
  toolFileLabel,
} from '../../timeline/tool-message';
import { categoryOf, resolveToolIntegration, type ToolIntegrationRef, type ToolMessage } from './tool-integration';

/**
 * What a call was given and what came back. Plain text content yields only an output, and empty
 * content neither of the two.
 */
export interface ToolCallIo {
  inputs?: Record<string, unknown>;
  output?: string;
}

/**
 * The fields of one row, derived from the message alone. `tool_category` picks the icon and is
 * also the caption when `integration_name` is missing.
 */
export interface ToolCallEntry extends ToolCallIo {
  tool_call_id: string;
  tool_name: string;
  tool_category: string;
  /** The row's title. */
  message: string;
  /**
   * Set for outside providers and for the product's own category. Built-in kinds such as `search`
   * leave it out.
   */
  integration_name?: string;
  /** What it was about, in one line: its command, its file or what it looked for. */
  subject?: string;
}

/**
 * Order matters here and in `OUTPUT_KEYS`: the first key with a value wins, and a later one stays
 * among the remaining fields.
 */
const INPUT_KEYS = ['input', 'command', 'cmd'];
const OUTPUT_KEYS = ['output', 'stdout', 'result', 'content'];

/**
 * A Map, so that an id like `constructor` finds nothing instead of an inherited property.
 */
const CATALOG_NAMES = new Map(INTEGRATION_CATALOG.map(({ id, name }) => [id, name]));

function parseInputsFromContent(content: string): Record<string, unknown> | undefined {
  // Only text that opens with a brace or bracket is parsed. A bare `42` or `true` is valid JSON
  // too, but has to stay plain output.
  if (!/^\s*[{[]/.test(content)) return undefined;
  try {
    const value: unknown = JSON.parse(content);
    // An array is filed under `result`, which is one of `OUTPUT_KEYS`, so `splitFields` presents
    // it as output: `[1]` has no inputs.
    return isRecord(value) ? value : { result: value };
  } catch {
    // Content that is still streaming may be half an object. It is then shown as the text it is.
    return undefined;
  }
}

/**
 * Strings pass through as they are, without JSON quotes or escaped line breaks; other values are
 * indented by two spaces.
 */
export function displayText(value: unknown): string {
  if (typeof value === 'string') return value;
  try {
    return JSON.stringify(value, null, 2);
  } catch {
    // `JSON.parse` reads deeper nesting than `JSON.stringify` can write.
    return 'This value is nested too deeply to be shown.';
  }
}

/**
 * Sorts the fields of a parsed object into input and output.
 * `{"command":"ls","exit":2,"stdout":"no"}` gives the inputs `{command: 'ls', exit: 2}` and the
 * output `no`.
 */
function splitFields(parsed: Record<string, unknown>): ToolCallIo {
  // `!= null` skips null and undefined only, so an empty string, 0 or false still counts as a
  // value.
  const inputKey = INPUT_KEYS.find((key) => parsed[key] != null);
  const outputKey = OUTPUT_KEYS.find((key) => parsed[key] != null);
  // Without a known key the whole object is taken for the arguments, as in `{"path":"a"}`.
  if (!inputKey && !outputKey) return { inputs: parsed };
  const rest = Object.fromEntries(Object.entries(parsed).filter(([key]) => key !== inputKey && key !== outputKey));
  const output = outputKey && displayText(parsed[outputKey]);
  if (!inputKey) return { inputs: Object.keys(rest).length > 0 ? rest : undefined, output };
  const input = parsed[inputKey];
  // An input that is an object becomes the inputs by itself. Other values are filed under
  // `command`, whichever key they came from, together with the remaining fields.
  return { inputs: isRecord(input) ? input : { command: input, ...rest }, output };
}

export function toolCallIo(message: ToolMessage): ToolCallIo {
  const io = splitContent(message);
  return io.output ? { ...io, output: withoutTerminalCodes(io.output) } : io;
}

/**
 * Tries the most specific form first: a patch, then a `$ command` transcript, then JSON, then
 * plain text.
 */
function splitContent(message: ToolMessage): ToolCallIo {
  const { content, diffPatch } = message;
  if (diffPatch) {
    const path = resolveToolPath(message);
    return { inputs: path ? { path } : undefined, output: diffPatch };
  }
  // `.` doesn't match a line break, so only a one-line command followed by an empty line is split
  // off. `$ cd a\nls\n\nb` falls through and stays whole in the output.
  const transcript = /^\$ (.+)\n\n/.exec(content);
  if (transcript) return { inputs: { command: transcript[1] }, output: content.slice(transcript[0].length) };
  const parsed = parseInputsFromContent(content);
  return parsed ? splitFields(parsed) : { output: content || undefined };
}

/**
 * The content `{}` parses to inputs without a key, which count as none.
 */
export const hasInputs = ({ inputs }: ToolCallIo): boolean => inputs !== undefined && Object.keys(inputs).length > 0;

/**
 * Finds a line that can't belong to a diff. `={4}` lets the ruler under an `Index:` line pass and
 * `$` lets empty lines pass. The pattern has no `g` flag, so `test` keeps no position between
 * calls.
 */
const OTHER_LINE = /^(?![ +@\\-]|(?:diff|index|Index:|new|old|deleted|similarity|rename|copy|Binary) |={4}|$)/m;

/** A diff and nothing else: the diff view would drop the rest of a test report that merely quotes a hunk. */
export const isEditDiff = (output: string): boolean =>
  /^(?:diff --git |@@ |--- |Index: )/.test(output) && /^(?:diff --git |@@ )/m.test(output) && !OTHER_LINE.test(output);

/**
 * Takes the path from the inputs if it isn't blank, or else reads it from the output as if that
 * were a patch.
 */
export function editPath({ inputs, output = '' }: ToolCallIo): string | undefined {
  const path = typeof inputs?.path === 'string' && inputs.path.trim();
  return path || resolveToolPath({ diffPatch: output, content: '' });
}

/**
 * Dropping empty parts makes `__x` the single word `x`.
 */
const words = (text: string) => text.split(/[\s_-]+/).filter(Boolean);
/**
 * Leaves the rest of the word alone, so a name in capitals has to be lowercased beforehand.
 */
const capitalize = (word: string) => word.charAt(0).toUpperCase() + word.slice(1);

const titleCase = (value: string): string => words(value.toLowerCase()).map(capitalize).join(' ');

/**
 * Splits camel case and drops a closing `ToolCall`: `createIssue` becomes `Create Issue`, and
 * `shellToolCall` becomes `Shell`.
 */
const formatActionLabel = (raw: string) =>
  words(raw.replace(/toolcall$/i, '').replace(/([a-z])([A-Z])/g, '$1 $2'))
    .map(capitalize)
    .join(' ');

/**
 * Keeps the provider from being named twice, in title and caption. The comparison ignores the
 * tool's case but expects `provider` in lower case.
 */
function stripProviderPrefix(tool: string, provider: string): string {
  const rest = tool.toLowerCase().startsWith(`${provider}_`) ? tool.slice(provider.length + 1) : tool;
  // A name all in capitals is lowercased, so that `SEND_EMAIL` ends up as `Send Email`; mixed case
  // is kept, since its capitals mark the words.
  return /[a-z]/.test(rest) ? rest : rest.toLowerCase();
}

/**
 * An integration's action comes first, then an edited file, then the tool's own name. `Tool`
 * remains for a name that leaves no words.
 */
function titleOf(message: ChatMessage, ref?: ToolIntegrationRef): string {
  const action = ref && formatActionLabel(stripProviderPrefix(ref.tool, ref.provider));
  if (action) return action;
  const file = resolveToolPath(message) && toolFileLabel(message);
  // The file makes the title only where `toolCallTitle` gives the same label: `Write` on
  // `guide.md` reads `Edited guide.md`, while `Read` on `src/a.ts` stays `Read`.
  if (file === toolCallTitle(message)) return `Edited ${file}`;
  return formatActionLabel(normalizeToolName(message.toolName)) || 'Tool';
}

/**
 * The order decides when several apply: streaming before error, error before reverted.
 */
function statusSuffix({ status, reverted }: ChatMessage): string {
  if (status === 'streaming') return '…';
  if (status === 'error') return ' (error)';
  return reverted ? ' (reverted)' : '';
}

const SUBJECT_MAX = 300;
/**
 * Text that opens like a JSON object or array. It is no use as a one-line subject.
 */
const ARGUMENTS = /^[{[]/;
/** As much of a path as tells a file from others of its name. */
const PATH_PARTS = 3;

/**
 * Shortens only if at least two parts go: `a/b/c/d` stays, `a/b/c/d/e` becomes `…/c/d/e`. A
 * leading slash counts as an empty part, and a shortened Windows path comes back with forward
 * slashes.
 */
export function endOfPath(file: string): string {
  const parts = file.split(/[\\/]/);
  return parts.length > PATH_PARTS + 1 ? `…/${parts.slice(-PATH_PARTS).join('/')}` : file;
}

/** The first line of a command, without the shell that it is handed to. */
export const commandIn = (text: string): string => withoutShell(text.trim()).split('\n', 1)[0]!.slice(0, SUBJECT_MAX);

/**
 * A path is preferred, except for commands, whose own slashes don't make them files. After that
 * come the inputs, and for a command the raw content.
 */
function subjectOf(message: ChatMessage, { inputs = {} }: ToolCallIo): string | undefined {
  const isCommand = toolCategoryFor(message) === 'terminal';
  const file = !isCommand && resolveToolPath(message);
  // Arguments that are text themselves may hold slashes too.
  if (file && !ARGUMENTS.test(file)) return endOfPath(file);
  // A command of several lines, and one that still runs, stand in the content alone.
  const text = subjectIn(inputs) ?? (isCommand ? message.content.replace(/^\$ /, '') : '');
  const line = commandIn(text);
  // Raw JSON and an empty line both give undefined, so the row shows no subject.
  return ARGUMENTS.test(line) ? undefined : line || undefined;
}

/**
 * The integration is resolved once and handed to both category and title, so the two can't
 * disagree about the provider.
 */
export const chatMessageToToolCallEntry = perMessage((message): ToolCallEntry => {
  const ref = resolveToolIntegration(message);
  // The hub is the product itself, so its tools keep their plain name and get no provider's name.
  const outside = ref?.provider === PLOVE_HUB_PROVIDER ? undefined : ref;
  const category = categoryOf(message, ref);
  // Depends on the category, not on `ref`: a hub tool for handing off has the category `handoff`
  // and is captioned `Handoff`, while `Task`, without any integration, gets the product's name.
  const ownName = category === PLOVE_HUB_PROVIDER ? PRODUCT_DISPLAY_NAME : undefined;
  // Kept without the status suffix, because the subject is compared with it below.
  const title = titleOf(message, ref);
  const io = toolCallIo(message);
  const subject = subjectOf(message, io);
  return {
    tool_call_id: message.id,
    tool_name: outside ? `${outside.provider}__${outside.tool}` : normalizeToolName(message.toolName),
    tool_category: category,
    message: title + statusSuffix(message),
    integration_name: outside ? (CATALOG_NAMES.get(outside.provider) ?? titleCase(outside.provider)) : ownName,
    // A file without folders is in the title already.
    subject: title === `Edited ${subject}` ? undefined : subject,
    ...io,
  };
});

/**
 * Built-in kinds have no integration name, so `search` reads `Search`.
 */
export const captionOf = (call: ToolCallEntry): string => call.integration_name ?? titleCase(call.tool_category);

export const usedTools = (count: number): string => `Used ${count} ${count > 1 ? 'tools' : 'tool'}`;

/** A group that is first drawn while its agent works in it starts open. */
export const isLive = (entries: ToolsEntry[]): boolean => entries.some(({ message }) => message.status === 'streaming');
