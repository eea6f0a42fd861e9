import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { AGENT_TOOLS, CLAUDE_SIGN_INS } from '../../../common/agent-tools';
import { isObject, type JsonRecord } from '../../../common/json-record';
import { todosFromToolArgs } from '../../../common/todos';
import { TOOL_RESULT_DETAIL_LIMIT } from '../../../common/tool-detail';
import { claudeToolIntegration } from '../../../common/tool-names';
import type { AgentEvent, RunUsage } from '../../../common/worker';
import type { AgentBackend, BackendBuildOptions, StreamParseContext } from '../backend';
import { claudeFolder } from '../config-dir';
import { diffFromToolArgs, isEditTool } from '../events/edit-diffs';
import { asCount, asRecord, asText, compactJson, firstText, toolPath } from '../events/json';
import { isQuestionTool, questionsFromToolCall } from '../events/questions';
import { extractThinkingText } from '../events/thinking';
import { isTodoTool, todoDetail } from '../events/todos';
import { argumentsDetail } from '../events/tool-details';
import { formatToolResultDetail } from '../events/tool-results';
import { firstTelling, stringifyUnknown } from '../events/unknown-text';
import { retryStatus, SUMMING_UP } from '../events/waiting-status';
import { claudeEdit } from './claude-edits';
import { claudeGate, GATE_TIMEOUT_SECONDS } from './gate-client';
import { writePrivateFile } from './private-file';

const GATED_TOOLS = 'Bash|PowerShell|Monitor|Edit|MultiEdit|Write|NotebookEdit|Read|Grep|Glob';
const OTHER_SERVERS = '^mcp__(?!plove_(room|hub)__).*';
/** They are neither edits nor commands, yet make branches. */
const WORKTREE_TOOLS = ['EnterWorktree', 'ExitWorktree'];
const SIGN_IN_HELP =
  "Claude Code has no usable login in Nuvra's worker. `claude auth status` in Terminal can still show logged in " +
  '(Foundry / third-party). Quit Nuvra completely and reopen it, or run `claude auth login` in Terminal while Nuvra ' +
  'is open.';

/** A swarm's agent works with these tools alone; it would spend a good part of each cycle on looking for them. */
const ALWAYS_LOADED = 'plove_swarm';

const MAX_REFUSALS = 3;
const REFUSED_KEY =
  'Anthropic refuses the key or login that Claude Code uses. Check the key in Nuvra’s settings, or run `claude auth login` in Terminal';

/** Two slashes begin an absolute path, in which a drive is written as a folder. */
const denyReadRule = (pattern: string) =>
  `Read(/${pattern.replaceAll('\\', '/').replace(/^([a-z]):/i, (_, drive) => `/${drive.toLowerCase()}`)})`;

interface PendingTool {
  name: string;
  path?: string;
  args?: JsonRecord;
}

/** A tool call whose input is still coming in. */
interface StreamingToolBlock {
  callId: string;
  name: string;
  inputJson: string;
}

/** One call of the agent itself to its model, with the size of the context that it sent. */
interface ModelCall {
  model: string;
  tokens: number;
}

/** The place in the run's reply of a message's latest text. */
interface MessageSegment {
  start: number;
  text: string;
  /** The text is complete; what the message says next goes on in its line or, after a tool call, stands apart. */
  next?: 'line' | 'paragraph';
}

const SIGN_INS = new Set(['ANTHROPIC_API_KEY', ...CLAUDE_SIGN_INS]);

function readSettings(file: string): JsonRecord {
  try {
    return asRecord(JSON.parse(readFileSync(file, 'utf8'))) ?? {};
  } catch {
    return {};
  }
}

/**
 * What takes the place of a key or login in the person's own settings, which would go before the run's key, and of the
 * address, headers and names of models that belong to it.
 */
function keySettings({ ANTHROPIC_API_KEY: key = '' }: Record<string, string> = {}, cwd: string): JsonRecord {
  if (!key.trim()) return {};
  const own = [
    join(claudeFolder(process.env), 'settings.json'),
    join(cwd, '.claude', 'settings.json'),
    join(cwd, '.claude', 'settings.local.json'),
  ].map(readSettings);
  const set = own.flatMap(({ env }) => Object.entries(asRecord(env) ?? {}).flatMap(([name, to]) => (to ? [name] : [])));
  const hasHelper = own.some(({ apiKeyHelper }) => apiKeyHelper);
  if (!hasHelper && !set.some((name) => SIGN_INS.has(name))) return {};
  const replaced = set.filter((name) => SIGN_INS.has(name) || name.startsWith('ANTHROPIC_'));
  return {
    env: Object.fromEntries(replaced.map((name) => [name, name === 'ANTHROPIC_API_KEY' ? key : ''])),
    ...(hasHelper && { apiKeyHelper: '' }),
  };
}

/**
 * Claude Code tells most things twice: in pieces while they stream, then whole, each text and each tool call of a
 * message on a line of its own. A whole text corrects its own pieces and nothing else; a tool call is announced when it
 * begins and once more when its input is there.
 */
export class ClaudeCodeBackend implements AgentBackend {
  readonly kind = 'claude-code';
  readonly available = true;
  readonly command = AGENT_TOOLS['claude-code'].program;
  readonly lostConversation = /No conversation found with session ID/;

  private readonly pendingTools = new Map<string, PendingTool>();
  private readonly streamingBlocks = new Map<number, StreamingToolBlock>();
  private readonly segments = new Map<string, MessageSegment>();
  private currentMessageId: string | null = null;
  private anonymousMessages = 0;
  private lastCall: ModelCall = { model: '', tokens: 0 };
  /** How often in a row the vendor has refused the key or login. */
  private refusals = 0;

  buildArgs(options: BackendBuildOptions): string[] {
    const { prompt, readsPrompt, modelId, sessionId, mode, cwd, mcpServers = {}, env, gate, runDir } = options;
    const args = ['-p', '--output-format', 'stream-json', '--verbose', '--include-partial-messages'];
    args.push(...(mode === 'plan' ? ['--permission-mode', 'plan'] : ['--dangerously-skip-permissions']));
    if (modelId && modelId !== 'auto') args.push('--model', modelId);
    if (sessionId) args.push('--resume', sessionId);
    if (Object.keys(mcpServers).length > 0) {
      // A call to our servers may wait for an approval.
      const timeout = GATE_TIMEOUT_SECONDS * 1000;
      // In a file, since every user of the computer can read command lines. Without a type the entry is passed over.
      const typed = Object.entries(mcpServers).map(([name, server]) => [
        name,
        { ...server, type: 'http', timeout, ...(name === ALWAYS_LOADED && { alwaysLoad: true }) },
      ]);
      const config = compactJson({ mcpServers: Object.fromEntries(typed) });
      args.push('--mcp-config', writePrivateFile(runDir, 'mcp.json', config));
    }
    // Plan mode then lets our servers' read-only tools through, and still no other.
    const ours = Object.keys(mcpServers).filter((name) => name.startsWith('plove_'));
    if (ours.length > 0) args.push(`--allowedTools=${ours.map((name) => `mcp__${name}`).join(',')}`);
    const settings: JsonRecord = keySettings(env, cwd);
    if (gate) {
      const hook = { type: 'command', ...claudeGate(runDir, gate), timeout: GATE_TIMEOUT_SECONDS };
      const matchers = gate.coversServers ? [GATED_TOOLS, OTHER_SERVERS] : [GATED_TOOLS];
      const PreToolUse = matchers.map((matcher) => ({ matcher, hooks: [hook] }));
      // A file that the prompt names as @path is read without any hook.
      const deny = [...(gate.unreadable ?? []).map(denyReadRule), ...(gate.coversServers ? WORKTREE_TOOLS : [])];
      Object.assign(settings, { disableAllHooks: false, hooks: { PreToolUse }, permissions: { deny } });
    }
    if (hasKeys(settings)) args.push('--settings', writePrivateFile(runDir, 'settings.json', compactJson(settings)));
    return readsPrompt ? args : [...args, '--', prompt];
  }

  /**
   * Without a terminal it offers the model its to-do tool only on request, and then not beside its task tools. What it
   * schedules for itself would come after the run's end, where nobody sees it work. What it remembers by itself would go
   * to the private memory of the computer's owner, or into a folder that is thrown away, and never to the team.
   */
  buildEnv(): Record<string, string> {
    return {
      CLAUDE_CODE_ENABLE_TODO_TOOLS: '1',
      CLAUDE_CODE_ENABLE_TASKS: '0',
      CLAUDE_CODE_DISABLE_CRON: '1',
      CLAUDE_CODE_DISABLE_AUTO_MEMORY: '1',
    };
  }

  parseLine(value: unknown, context: StreamParseContext): AgentEvent[] {
    const line = asRecord(value);
    if (!line) return [];
    switch (line.type) {
      case 'stream_event':
        return this.parseStreamEvent(line.event, context);
      case 'content_block_start':
      case 'content_block_delta':
      case 'content_block_stop':
        return this.parseContentBlockEvent(line, context);
      case 'system':
        // Told again and again while the summary is written.
        if (line.status === 'compacting') return line.compact_output_chars ? [] : [SUMMING_UP];
        if (line.subtype === 'compact_boundary') return this.parseCompaction(line);
        if (line.subtype !== 'api_retry') {
          this.lastCall.model ||= asText(line.model);
          return parseInit(line);
        }
        return this.parseRetry(line, context);
      case 'tool_progress':
        return this.parseProgress(line);
      case 'assistant':
        return this.parseAssistant(line, context);
      case 'user':
        return this.parseToolResults(line, context);
      case 'error': {
        context.gotTerminalEvent.value = true;
        const told = [line.error, line.message, line.result, context.stderr];
        return [claudeFailure(firstTelling(told, 'Claude Code error'))];
      }
      case 'result':
        return endsTaskNotice(line) ? [] : parseResult(line, this.lastCall, context);
      default:
        return [];
    }
  }

  /** It tries ten times, which takes minutes, though a key doesn't get better. The first refusals may be of a sign-in that it renews. */
  private parseRetry(line: JsonRecord, context: StreamParseContext): AgentEvent[] {
    const httpStatus = asCount(line.error_status);
    this.refusals = httpStatus === 401 || httpStatus === 403 ? this.refusals + 1 : 0;
    if (this.refusals > MAX_REFUSALS) return [];
    if (this.refusals < MAX_REFUSALS) {
      return [retryStatus(httpStatus, asCount(line.attempt), asCount(line.max_retries))];
    }
    context.gotTerminalEvent.value = true;
    return [{ kind: 'error', message: `${REFUSED_KEY} (${httpStatus}).`, code: 'needs_key' }];
  }

  /** The command makes no call of the agent's own, so the size of the context is the summary's. */
  private parseCompaction(line: JsonRecord): AgentEvent[] {
    const told = asRecord(line.compact_metadata);
    const [before, after] = [asCount(told?.pre_tokens), asCount(told?.post_tokens)];
    this.lastCall = { ...this.lastCall, tokens: after };
    return [{ kind: 'compacted', ...(before && { before }), ...(after && { after }) }];
  }

  private parseStreamEvent(value: unknown, context: StreamParseContext): AgentEvent[] {
    const event = asRecord(value);
    if (!event) return [];
    if (event.type !== 'message_start') return this.parseContentBlockEvent(event, context);
    this.currentMessageId = firstText(asRecord(event.message) ?? {}, ['id']) ?? this.newMessageId();
    return [];
  }

  private newMessageId(): string {
    this.anonymousMessages += 1;
    return `anon-${this.anonymousMessages}`;
  }

  private parseContentBlockEvent(event: JsonRecord, context: StreamParseContext): AgentEvent[] {
    switch (event.type) {
      case 'content_block_start': {
        const block = asRecord(event.content_block);
        this.endText(this.currentMessageId, block?.type === 'text' ? 'line' : 'paragraph');
        if (block?.type === 'thinking' || block?.type === 'reasoning') {
          context.thinkingBuf.value = '';
          return emitThinking(extractThinkingText(block), context);
        }
        const callId = block?.type === 'tool_use' ? asText(block.id) : '';
        if (!block || !callId) return [];
        const name = asText(block.name) || 'tool';
        const input = asRecord(block.input);
        const inputJson = hasKeys(input) ? compactJson(input) : '';
        this.streamingBlocks.set(blockIndex(event), { callId, name, inputJson });
        return this.startTool(callId, name, input);
      }
      case 'content_block_delta':
        return this.parseDelta(event, context);
      case 'content_block_stop': {
        const block = this.streamingBlocks.get(blockIndex(event));
        if (!block) return [];
        this.streamingBlocks.delete(blockIndex(event));
        return this.startToolWhenWhole(block);
      }
      default:
        return [];
    }
  }

  private parseDelta(event: JsonRecord, context: StreamParseContext): AgentEvent[] {
    const delta = asRecord(event.delta);
    switch (delta?.type) {
      case 'text_delta':
        if (typeof delta.text !== 'string') return [];
        this.currentMessageId ??= this.newMessageId();
        if (!this.setMessageText(this.currentMessageId, delta.text, 'append', context)) return [];
        return [{ kind: 'assistant_delta', text: context.assistantBuf.value }];
      case 'thinking_delta':
      case 'reasoning_delta': {
        const chunk = [delta.thinking, delta.text].find((text) => typeof text === 'string');
        return emitThinking(typeof chunk === 'string' ? chunk : extractThinkingText(delta), context);
      }
      case 'input_json_delta': {
        const block = this.streamingBlocks.get(blockIndex(event));
        if (!block || typeof delta.partial_json !== 'string') return [];
        block.inputJson += delta.partial_json;
        // Only a closing brace can complete the input; trying at every piece costs more than all the rest.
        return delta.partial_json.trimEnd().endsWith('}') ? this.startToolWhenWhole(block) : [];
      }
      default:
        return [];
    }
  }

  private startToolWhenWhole({ callId, name, inputJson }: StreamingToolBlock): AgentEvent[] {
    if (hasKeys(this.pendingTools.get(callId)?.args)) return [];
    const args = tryParseToolArgs(inputJson);
    return args ? this.startTool(callId, name, args) : [];
  }

  private endText(messageId: string | null, next: 'line' | 'paragraph'): void {
    const segment = messageId === null ? undefined : this.segments.get(messageId);
    if (segment && segment.next !== 'paragraph') segment.next = next;
  }

  /** Puts a message's text into the reply; answers whether the reply changed. */
  private setMessageText(
    id: string,
    incoming: string,
    mode: 'append' | 'replace',
    { assistantBuf }: StreamParseContext,
  ): boolean {
    const reply = assistantBuf.value;
    const segment = this.segments.get(id);
    // Only the end of the reply can still change: what comes after would lose its place.
    if (segment && segment.start + segment.text.length !== reply.length) return false;
    if (!incoming || (mode === 'replace' && segment?.text === incoming)) return false;
    if (!segment || segment.next) {
      const gap =
        !reply || segment?.next === 'line' || reply.endsWith('\n\n') ? '' : reply.endsWith('\n') ? '\n' : '\n\n';
      this.segments.set(id, { start: reply.length + gap.length, text: incoming });
      assistantBuf.value = reply + gap + incoming;
    } else if (mode === 'append') {
      segment.text += incoming;
      assistantBuf.value += incoming;
    } else {
      segment.text = incoming;
      assistantBuf.value = reply.slice(0, segment.start) + incoming;
    }
    return true;
  }

  private parseProgress(line: JsonRecord): AgentEvent[] {
    const own = firstText(line, ['tool_use_id']);
    const callId = firstText(line, ['parent_tool_use_id']) ?? (own?.includes('-heartbeat-') ? undefined : own);
    return callId ? this.startTool(callId, firstText(line, ['tool_name']) ?? 'tool') : [];
  }

  private parseAssistant(line: JsonRecord, context: StreamParseContext): AgentEvent[] {
    const calls = messageContent(line).filter(({ type }) => type === 'tool_use');
    const start = (call: JsonRecord) =>
      this.startTool(asText(call.id), asText(call.name) || 'tool', asRecord(call.input));
    // What a helper says is meant for the agent that called it, which may be speaking itself meanwhile.
    if (line.parent_tool_use_id) return calls.flatMap(start);
    // The tool's own words in the shape of a reply, such as an error: the result repeats them.
    if (line.is_api_error_message === true || asRecord(line.message)?.model === '<synthetic>') return [];
    this.refusals = 0;
    this.lastCall = modelCall(asRecord(line.message)) ?? this.lastCall;

    const events: AgentEvent[] = [];
    const thought = extractThinkingText(line.message);
    if (thought && thought !== context.thinkingBuf.value) {
      context.thinkingBuf.value = thought;
      events.push({ kind: 'thinking_final', text: thought });
    }
    const text = extractText(line.message);
    const knownId = firstText(asRecord(line.message) ?? {}, ['id']) ?? this.currentMessageId;
    if (text) {
      const id = knownId ?? this.newMessageId();
      this.setMessageText(id, text, 'replace', context);
      events.push({ kind: 'assistant_final', text: context.assistantBuf.value });
    }
    if (calls.length > 0) this.endText(knownId, 'paragraph');
    return events.concat(calls.flatMap(start));
  }

  private startTool(callId: string, givenName: string, given?: JsonRecord): AgentEvent[] {
    if (!callId) return [];
    const known = this.pendingTools.get(callId);
    const args = hasKeys(given) ? given : known?.args;
    const name = known?.name || givenName;
    const path = toolPath(given) ?? firstText(given ?? {}, ['notebook_path']) ?? known?.path;
    this.pendingTools.set(callId, { name, path, args });
    if (known && (hasKeys(known.args) || !hasKeys(given))) return [];
    const extras = toolExtras(name, args);
    const detail = toolDetail(name, args, path);
    return [{ kind: 'tool_start', callId, name: shownName(name, extras), detail, ...(path && { path }), ...extras }];
  }

  private parseToolResults(line: JsonRecord, { edits }: StreamParseContext): AgentEvent[] {
    const results = messageContent(line).filter(({ type }) => type === 'tool_result');
    // It stands beside the message, so it must be clear whose it is.
    const edit = results.length === 1 ? claudeEdit(line.tool_use_result) : undefined;
    if (edit) edits.set(asText(results[0]!.tool_use_id), () => edit);
    return results.flatMap((block) => this.parseToolResult(block));
  }

  private parseToolResult(block: JsonRecord): AgentEvent[] {
    const callId = asText(block.tool_use_id);
    if (!callId) return [];
    const { name, args, path } = this.pendingTools.get(callId) ?? { name: 'tool' };
    this.pendingTools.delete(callId);
    const extras = toolExtras(name, args);
    const isError = block.is_error === true;
    // A refused or failed edit changed nothing.
    const diffPatch = args && !isError && isEditTool(name) ? diffFromToolArgs(name, args) : '';
    return [
      {
        kind: 'tool_done',
        callId,
        name: shownName(name, extras),
        detail: extras.todos ? todoDetail(extras.todos) : resultDetail(name, args, path, block.content),
        ...(path && { path }),
        ...(isError && { isError }),
        ...(diffPatch && { diffPatch }),
        ...extras,
      },
    ];
  }
}

const hasKeys = (record: JsonRecord | undefined): boolean => {
  for (const _ in record) return true;
  return false;
};

function parseInit(line: JsonRecord): AgentEvent[] {
  const sessionId = line.subtype === 'init' ? asText(line.session_id) : '';
  if (!sessionId) return [];
  const texts = (list: unknown) => (Array.isArray(list) ? list.filter((item) => typeof item === 'string') : []);
  const commands = texts(line.slash_commands);
  const session: AgentEvent = { kind: 'session', sessionId };
  if (commands.length === 0) return [session];
  const catalog = { commands, terminalOnly: texts(line.terminal_slash_commands), skills: texts(line.skills) };
  return [session, { kind: 'cli_commands', catalog }];
}

/**
 * News of a background command gets a turn and a result of its own. When the session's last run left such a command
 * behind, that result comes before the prompt is even read.
 */
const endsTaskNotice = (line: JsonRecord): boolean =>
  asRecord(line.origin)?.kind === 'task-notification' && !line.is_error;

function parseResult(line: JsonRecord, lastCall: ModelCall, context: StreamParseContext): AgentEvent[] {
  context.gotTerminalEvent.value = true;
  const sessionId = asText(line.session_id);
  const session: AgentEvent[] = sessionId ? [{ kind: 'session', sessionId }] : [];
  const subtype = asText(line.subtype);
  const usage = claudeResultUsage(line, lastCall);
  // It also calls it an error when the agent has answered, but one of its calls couldn't be checked. That shows at the call.
  const hasAnswered = line.terminal_reason === 'completed';
  if ((line.is_error && !hasAnswered) || subtype.startsWith('error')) {
    const told = [line.result, line.errors, line.error, context.stderr];
    const message = firstTelling(told, `Claude Code error (${subtype || 'unknown'})`);
    return [...session, { ...claudeFailure(message), ...(usage?.outputTokens && { usage }) }];
  }
  const result = stringifyUnknown(line.result) || context.assistantBuf.value;
  return [...session, { kind: 'done', result, ...(usage && { usage }) }];
}

/** Takes a piece of the current thought in. */
function emitThinking(chunk: string, { thinkingBuf }: StreamParseContext): AgentEvent[] {
  if (!chunk) return [];
  thinkingBuf.value += chunk;
  return [{ kind: 'thinking_delta', text: thinkingBuf.value }];
}

function blockIndex({ index }: JsonRecord): number {
  const number = typeof index === 'number' ? index : Number.parseFloat(asText(index));
  return Number.isFinite(number) ? number : 0;
}

function tryParseToolArgs(json: string): JsonRecord | undefined {
  try {
    return asRecord(JSON.parse(json));
  } catch {
    return undefined;
  }
}

function messageContent(line: JsonRecord): JsonRecord[] {
  const content = asRecord(line.message)?.content ?? line.content;
  return Array.isArray(content) ? content.filter(isObject) : [];
}

function extractText(message: unknown): string {
  const content = asRecord(message)?.content;
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return '';
  return content.map((part) => (part?.type === 'text' && typeof part.text === 'string' ? part.text : '')).join('');
}

/** What a call carries beside its texts. */
function toolExtras(name: string, args: JsonRecord | undefined) {
  const todos = todosFromToolArgs(args);
  const questions = questionsFromToolCall(name, args);
  const integration = claudeToolIntegration(name, args);
  return {
    ...(todos.length > 0 && { todos }),
    ...(questions.length > 0 && { questions }),
    ...(integration && { integration }),
  };
}

function shownName(name: string, { todos }: { todos?: unknown }): string {
  if (todos && !isTodoTool(name)) return 'todo';
  return isQuestionTool(name) ? 'AskUserQuestion' : name;
}

function toolDetail(name: string, args: JsonRecord | undefined, path: string | undefined): string {
  if (!args) return name;
  const todos = todosFromToolArgs(args);
  if (todos.length > 0 || isTodoTool(name)) return todoDetail(todos);
  const asked = [args.command, args.pattern, args.glob, args.glob_pattern].find((text) => typeof text === 'string');
  return asText(asked) || path || argumentsDetail(args);
}

function resultDetail(name: string, args: JsonRecord | undefined, path: string | undefined, content: unknown): string {
  // The gate's refusal is meant for people; how it came about is not.
  const text = extractToolResultContent(content)
    .replace(/^<tool_use_error>(.*)<\/tool_use_error>$/s, '$1')
    .replace(/^PreToolUse:\w+ hook error: /, '');
  const result = text ? { success: { content: text } } : undefined;
  const fallback = text || toolDetail(name, args, path);
  return formatToolResultDetail(name, args, result, fallback).slice(0, TOOL_RESULT_DETAIL_LIMIT);
}

function extractToolResultContent(content: unknown): string {
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return isObject(content) ? compactJson(content) : '';
  return content
    .map((item) => [item, item?.text, item?.content].find((text) => typeof text === 'string'))
    .filter(Boolean)
    .join('\n');
}

function modelCall(message: JsonRecord | undefined): ModelCall | undefined {
  const usage = asRecord(message?.usage);
  const tokens =
    asCount(usage?.input_tokens) +
    asCount(usage?.cache_read_input_tokens) +
    asCount(usage?.cache_creation_input_tokens);
  return tokens > 0 ? { model: asText(message?.model), tokens } : undefined;
}

function claudeResultUsage(line: JsonRecord, lastCall: ModelCall): RunUsage | undefined {
  const usage = asRecord(line.usage);
  const costUsd = asCount(line.total_cost_usd);
  if (!usage && !costUsd) return undefined;
  const contextWindowTokens = asCount(asRecord(asRecord(line.modelUsage)?.[lastCall.model])?.contextWindow);
  return {
    inputTokens: asCount(usage?.input_tokens),
    outputTokens: asCount(usage?.output_tokens),
    cacheReadTokens: asCount(usage?.cache_read_input_tokens),
    cacheWriteTokens: asCount(usage?.cache_creation_input_tokens),
    ...(costUsd && { costUsd }),
    contextTokens: lastCall.tokens,
    ...(contextWindowTokens && { contextWindowTokens }),
    ...(lastCall.model && { modelId: lastCall.model }),
  };
}

function claudeFailure(message: string): AgentEvent {
  const isSignedOut = /not logged in|please run \/login/i.test(message);
  return isSignedOut ? { kind: 'error', message: SIGN_IN_HELP, code: 'needs_key' } : { kind: 'error', message };
}
