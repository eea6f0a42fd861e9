import { isObject, type JsonRecord } from '../../../common/json-record';
import { todosFromToolArgs } from '../../../common/todos';
import { TOOL_RESULT_DETAIL_LIMIT } from '../../../common/tool-detail';
import { claudeToolIntegration } from '../../../common/tool-names';
import { asRecord, asText, compactJson, firstText, toolPath } from '../events/json';
import { isQuestionTool, questionsFromToolCall } from '../events/questions';
import { isTodoTool, todoDetail } from '../events/todos';
import { argumentsDetail } from '../events/tool-details';
import { formatToolResultDetail } from '../events/tool-results';

export type ToolCall = ReturnType<typeof readCall>;

/** Reads a call of a message. It has no `args` while its input is still coming in. */
export function readCall(block: JsonRecord) {
  const name = asText(block.name) || 'tool';
  const input = asRecord(block.input) ?? {};
  const args = Object.keys(input).length > 0 ? input : undefined;
  const path = toolPath(input) ?? firstText(input, ['notebook_path']);
  const todos = todosFromToolArgs(args);
  const questions = questionsFromToolCall(name, args);
  const integration = claudeToolIntegration(name, args);
  const shown = {
    name: todos.length > 0 && !isTodoTool(name) ? 'todo' : isQuestionTool(name) ? 'AskUserQuestion' : name,
    ...(path && { path }),
    ...(todos.length > 0 && { todos }),
    ...(questions.length > 0 && { questions }),
    ...(integration && { integration }),
  };
  return { name, args, shown };
}

export function startDetail({ name, args, shown }: ToolCall): string {
  if (!args) return name;
  if (shown.todos || isTodoTool(name)) return todoDetail(shown.todos ?? []);
  const asked = [args.command, args.pattern, args.glob, args.glob_pattern].find((text) => typeof text === 'string');
  return asText(asked) || shown.path || argumentsDetail(args);
}

export function resultDetail(call: ToolCall, content: unknown): string {
  if (call.shown.todos) return todoDetail(call.shown.todos);
  // The gate's refusal is meant for people; how it came about is not.
  const text = resultText(content)
    .replace(/^<tool_use_error>(.*)<\/tool_use_error>$/s, '$1')
    .replace(/^PreToolUse:\w+ hook error: /, '');
  const result = text ? { success: { content: text } } : undefined;
  const detail = formatToolResultDetail(call.name, call.args, result, text || startDetail(call));
  return detail.slice(0, TOOL_RESULT_DETAIL_LIMIT);
}

function resultText(content: unknown): string {
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return isObject(content) ? compactJson(content) : '';
  return content
    .map((item) => [item, item?.text, item?.content].find((text) => typeof text === 'string'))
    .filter(Boolean)
    .join('\n');
}
