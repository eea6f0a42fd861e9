import { AGENT_TOOLS } from '../../../common/agent-tools';
import { isObject, type JsonRecord } from '../../../common/json-record';
import type { AgentEvent, RunUsage } from '../../../common/worker';
import type { AgentBackend, StreamParseContext } from '../backend';
import { diffFromToolArgs, isEditTool } from '../events/edit-diffs';
import { asCount, asRecord, asText } from '../events/json';
import { extractThinkingText } from '../events/thinking';
import { firstTelling, stringifyUnknown } from '../events/unknown-text';
import { retryStatus, SUMMING_UP } from '../events/waiting-status';
import { readCall, resultDetail, startDetail, type ToolCall } from './claude-calls';
import { CLAUDE_ENV, claudeArgs } from './claude-command';
import { claudeEdit } from './claude-edits';

const SIGN_IN_HELP =
  "Claude Code has no usable login in Nuvra's worker. `claude auth status` in Terminal can still show logged in " +
  '(Foundry / third-party). Quit Nuvra completely and reopen it, or run `claude auth login` in Terminal while Nuvra ' +
  'is open.';

const MAX_REFUSALS = 3;
const REFUSED_KEY =
  'Anthropic refuses the key or login that Claude Code uses. Check the key in Nuvra’s settings, or run `claude auth login` in Terminal';

/** One call of the agent itself to its model, with the size of the context that it sent. */
interface ModelCall {
  model: string;
  tokens: number;
}

/**
 * Claude Code tells most things twice: in pieces while they stream, then whole, each text and each tool call of a
 * message on a line of its own, before the next one begins.
 */
export class ClaudeCodeBackend implements AgentBackend {
  readonly kind = 'claude-code';
  readonly available = true;
  readonly command = AGENT_TOOLS['claude-code'].program;
  readonly lostConversation = /No conversation found with session ID/;

  private readonly calls = new Map<string, ToolCall>();
  private messageId = '';
  /** Where in the reply the text begins that is coming in. */
  private textStart: number | null = null;
  /** A message's texts go on in one line, unless a thought or a tool call stands between them. */
  private inLine = false;
  private lastCall: ModelCall = { model: '', tokens: 0 };
  /** How often in a row the vendor has refused the key or login. */
  private refusals = 0;

  buildArgs = claudeArgs;

  buildEnv = () => CLAUDE_ENV;

  parseLine(value: unknown, context: StreamParseContext): AgentEvent[] {
    const line = asRecord(value);
    if (!line) return [];
    switch (line.type) {
      case 'stream_event':
        return this.parseStreamEvent(asRecord(line.event), context);
      case 'system':
        // Told again and again while the summary is written.
        if (line.status === 'compacting') return line.compact_output_chars ? [] : [SUMMING_UP];
        if (line.subtype === 'compact_boundary') return this.parseCompaction(line);
        if (line.subtype === 'api_retry') return this.parseRetry(line, context);
        this.lastCall.model ||= asText(line.model);
        return parseInit(line);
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

  private parseStreamEvent(event: JsonRecord | undefined, context: StreamParseContext): AgentEvent[] {
    switch (event?.type) {
      case 'message_start':
        this.beginMessage(asRecord(event.message));
        return [];
      case 'content_block_start': {
        const block = asRecord(event.content_block);
        if (block?.type !== 'text') this.inLine = false;
        if (block?.type === 'thinking') context.thinkingBuf.value = '';
        return block?.type === 'tool_use' ? this.startTool(block) : [];
      }
      case 'content_block_delta': {
        const delta = asRecord(event.delta);
        if (delta?.type === 'text_delta') {
          this.say(asText(delta.text), context);
          return [{ kind: 'assistant_delta', text: context.assistantBuf.value }];
        }
        if (delta?.type !== 'thinking_delta') return [];
        context.thinkingBuf.value += asText(delta.thinking);
        return [{ kind: 'thinking_delta', text: context.thinkingBuf.value }];
      }
      default:
        return [];
    }
  }

  private beginMessage(message: JsonRecord | undefined): void {
    this.messageId = asText(message?.id);
    this.textStart = null;
    this.inLine = false;
  }

  /** Puts the next piece of a text at the end of the reply. */
  private say(piece: string, { assistantBuf }: StreamParseContext): void {
    if (this.textStart === null) {
      const reply = assistantBuf.value;
      if (reply && !this.inLine && !reply.endsWith('\n\n')) assistantBuf.value += reply.endsWith('\n') ? '\n' : '\n\n';
      this.textStart = assistantBuf.value.length;
      this.inLine = true;
    }
    assistantBuf.value += piece;
  }

  private parseAssistant(line: JsonRecord, context: StreamParseContext): AgentEvent[] {
    const message = asRecord(line.message);
    const content = messageContent(line);
    const calls = content.filter(({ type }) => type === 'tool_use').flatMap((block) => this.startTool(block));
    // What a helper says is meant for the agent that called it, which may be speaking itself meanwhile.
    if (line.parent_tool_use_id) return calls;
    // The tool's own words in the shape of a reply, such as an error: the result repeats them.
    if (line.is_api_error_message === true || message?.model === '<synthetic>') return [];
    this.refusals = 0;
    this.lastCall = modelCall(message) ?? this.lastCall;
    // Where nothing streams, or no longer.
    if (asText(message?.id) !== this.messageId) this.beginMessage(message);

    const events: AgentEvent[] = [];
    const thought = extractThinkingText(message);
    if (thought && thought !== context.thinkingBuf.value) {
      context.thinkingBuf.value = thought;
      events.push({ kind: 'thinking_final', text: thought });
    }
    const text = content.map((part) => (part.type === 'text' ? asText(part.text) : '')).join('');
    if (text) {
      // It takes the place of its pieces.
      if (this.textStart !== null) context.assistantBuf.value = context.assistantBuf.value.slice(0, this.textStart);
      this.say(text, context);
      this.textStart = null;
      events.push({ kind: 'assistant_final', text: context.assistantBuf.value });
    }
    if (calls.length > 0) this.inLine = false;
    return events.concat(calls);
  }

  /** Tells of a call when it begins, and once more with its input. */
  private startTool(block: JsonRecord): AgentEvent[] {
    const callId = asText(block.id);
    const call = readCall(block);
    if (!callId || (this.calls.has(callId) && !call.args)) return [];
    this.calls.set(callId, call);
    return [{ kind: 'tool_start', callId, detail: startDetail(call), ...call.shown }];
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
    const call = this.calls.get(callId) ?? readCall({});
    this.calls.delete(callId);
    const { name, args, shown } = call;
    const isError = block.is_error === true;
    // A refused or failed edit changed nothing.
    const diffPatch = args && !isError && isEditTool(name) ? diffFromToolArgs(name, args) : '';
    return [
      {
        kind: 'tool_done',
        callId,
        detail: resultDetail(call, block.content),
        ...shown,
        ...(isError && { isError }),
        ...(diffPatch && { diffPatch }),
      },
    ];
  }
}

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

function messageContent(line: JsonRecord): JsonRecord[] {
  const content = asRecord(line.message)?.content;
  return Array.isArray(content) ? content.filter(isObject) : [];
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
