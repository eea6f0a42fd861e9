import { isObject, type JsonRecord } from '../../../common/json-record';
import { todosFromToolArgs } from '../../../common/todos';
import { TOOL_RESULT_DETAIL_LIMIT } from '../../../common/tool-detail';
import { claudeToolIntegration } from '../../../common/tool-names';
import { asText, compactJson } from '../events/json';
import { isQuestionTool, questionsFromToolCall } from '../events/questions';
import { isTodoTool, todoDetail } from '../events/todos';
import { argumentsDetail } from '../events/tool-details';
import { formatToolResultDetail } from '../events/tool-results';

/** What a call carries beside its texts. */
export function toolExtras(name: string, args: JsonRecord | undefined) {
  const todos = todosFromToolArgs(args);
  const questions = questionsFromToolCall(name, args);
  const integration = claudeToolIntegration(name, args);
  return {
    ...(todos.length > 0 && { todos }),
    ...(questions.length > 0 && { questions }),
    ...(integration && { integration }),
  };
}

export function shownName(name: string, { todos }: { todos?: unknown }): string {
  if (todos && !isTodoTool(name)) return 'todo';
  return isQuestionTool(name) ? 'AskUserQuestion' : name;
}

export function toolDetail(name: string, args: JsonRecord | undefined, path: string | undefined): string {
  if (!args) return name;
  const todos = todosFromToolArgs(args);
  if (todos.length > 0 || isTodoTool(name)) return todoDetail(todos);
  const asked = [args.command, args.pattern, args.glob, args.glob_pattern].find((text) => typeof text === 'string');
  return asText(asked) || path || argumentsDetail(args);
}

export function resultDetail(
  name: string,
  args: JsonRecord | undefined,
  path: string | undefined,
  text: string,
): string {
  const result = text ? { success: { content: text } } : undefined;
  const fallback = text || toolDetail(name, args, path);
  return formatToolResultDetail(name, args, result, fallback).slice(0, TOOL_RESULT_DETAIL_LIMIT);
}

/** The gate's refusal is meant for people; how it came about is not. */
export const resultText = (content: unknown): string =>
  extractToolResultContent(content)
    .replace(/^<tool_use_error>(.*)<\/tool_use_error>$/s, '$1')
    .replace(/^PreToolUse:\w+ hook error: /, '');

function extractToolResultContent(content: unknown): string {
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return isObject(content) ? compactJson(content) : '';
  return content
    .map((item) => [item, item?.text, item?.content].find((text) => typeof text === 'string'))
    .filter(Boolean)
    .join('\n');
}
