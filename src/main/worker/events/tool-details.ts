import type { JsonRecord } from '../../../common/json-record';
import { coerceArgsObject } from '../../../common/todos';
import { asRecord, asText, bareToolName, compactJson, firstFilledText } from './json';

const MCP_DETAIL_LIMIT = 4000;
export const SHORT_DETAIL_LIMIT = 160;
const ARGUMENT_LIMIT = 120;

/** A call's arguments as JSON that can still be read: each long one is cut, not the whole. */
export function argumentsDetail(args: JsonRecord): string {
  const short = Object.entries(args).map(([key, value]) => {
    const text = asText(value);
    return [key, text.length > ARGUMENT_LIMIT ? `${text.slice(0, ARGUMENT_LIMIT)}…` : value];
  });
  return compactJson(Object.fromEntries(short));
}

/** What the card of an outside tool, a lint check or a plan says when it starts; nothing for any other tool. */
export function structuredToolDetail(name: string, args: JsonRecord): string | undefined {
  const tool = bareToolName(name);
  if (tool === 'mcp') {
    const inner = coerceArgsObject(args.args) ?? {};
    // The hub's own call tool wraps the arguments of the tool that it calls.
    const shown = (args.toolName === 'call_tool' && asRecord(inner.arguments)) || inner;
    const json = compactJson(shown);
    return json.length > MCP_DETAIL_LIMIT ? `${json.slice(0, MCP_DETAIL_LIMIT)}…` : json;
  }
  if (tool === 'readlints' && Array.isArray(args.paths)) {
    const paths = args.paths.filter((path) => typeof path === 'string').join(', ');
    return `Lints · ${paths || 'workspace'}`.slice(0, SHORT_DETAIL_LIMIT);
  }
  if (tool === 'createplan')
    return (firstFilledText(args, ['overview', 'name']) ?? 'Plan').slice(0, SHORT_DETAIL_LIMIT);
  return undefined;
}
