/*
 * Turns an MCP call, as two agents report it, into one reference: each function picks the fields
 * from its own record and leaves the rest to `resolveMcpToolRef`.
 */
import type { JsonRecord } from '../../../common/json-record';
import { resolveMcpToolRef } from '../../../common/tool-names';
import type { McpToolRef } from '../../../common/worker';
import { asRecord, bareToolName } from './json';

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

export function cursorToolIntegration(name: string, call: unknown): McpToolRef | undefined {
  const args = asRecord(call);
  // The whole name must be `mcp` once its ending is off, as with `mcpToolCall`.
  if (!args || bareToolName(name) !== 'mcp') return undefined;
  return resolveMcpToolRef(textOf(args.providerIdentifier), textOf(args.toolName), args.args);
}

export function codexToolIntegration(item: JsonRecord): McpToolRef | undefined {
  return resolveMcpToolRef(textOf(item.server), textOf(item.tool), item.arguments);
}
