import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js';
import { z } from 'zod';
import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import { ownText } from '../runs/voices';
import { type AgentTool, agentTool, type ToolCaller } from './tools';

export type ToolResult = CallToolResult;
export type ToolArguments = Record<string, unknown>;

export const wordsIn = ({ content }: ToolResult): string =>
  content
    .flatMap((part) => (part.type === 'text' ? part.text : []))
    .join(' ')
    .trim();

/** A tool of an outside service. */
interface HubTool {
  provider: string;
  /** With its provider before it. */
  name: string;
  /** The name of its connection, by which people speak of a custom server. */
  service: string;
  description: string;
  /** As the service gave it; read only for the few tools that are shown in full. */
  inputSchema(): unknown;
}

/** A call that waits for a person. It goes through this connection or not at all. */
export interface HeldCall {
  provider: string;
  tool: string;
  connection_id: string;
}

interface HeldCallOptions {
  /** The attempt is only recorded, and fails with this sentence. */
  refusal?: string;
  /** Its agent has gone on, and isn't given the answer. */
  isUnheard?: boolean;
}

/** What stands behind `plove_hub`. It is asked anew for every call, and does its own checks and its own audit. */
export interface ToolHub {
  toolsFor(caller: ToolCaller): HubTool[];
  call(caller: ToolCaller, name: string, args: ToolArguments, signal: AbortSignal): Promise<ToolResult>;
  sendHeld(caller: ToolCaller, held: HeldCall, args: ToolArguments, options: HeldCallOptions): Promise<ToolResult>;
  /** Why the held call can't be made any more; undefined while it can. */
  whyNot(caller: ToolCaller, held: HeldCall): string | undefined;
  /** The held call won't be made, for this reason. */
  onDiscard(caller: ToolCaller, held: HeldCall, why: string): void;
}

/** The feature that has the connections assigns its functions in `register`, before there is a caller. */
export const toolHub = perServer(() => ({}) as ToolHub);

export const HUB_INSTRUCTIONS =
  'For anything in a service that this workspace has connected, find the tool with search_tools and run it with call_tool.';

const MAX_IN_FULL = 20;
/** Codex cuts the middle out of an answer that is much longer than both together. */
const FULL_BYTES = 5000;
const NAMES_BYTES = 2500;

/** The first one and those after it that fit. */
function fitting<T>(items: T[], bytes: number): T[] {
  const taken: T[] = [];
  let left = bytes;
  for (const item of items) {
    left -= Buffer.byteLength(JSON.stringify(item)) + 1;
    if (left < 0 && taken.length > 0) break;
    taken.push(item);
  }
  return taken;
}

/** The tools that have any of the words, those with most of them first; a word in the name counts more. */
function ranked(tools: HubTool[], query: string): HubTool[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean).slice(0, 20);
  if (words.length === 0) return tools;
  return tools
    .map((tool) => {
      const [name, rest] = [tool.name.toLowerCase(), `${tool.service} ${tool.description}`.toLowerCase()];
      const score = words.reduce((sum, word) => sum + (name.includes(word) ? 3 : rest.includes(word) ? 2 : 0), 0);
      return { tool, score };
    })
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .map(({ tool }) => tool);
}

/** The hub keeps the many tools of outside services out of the agent's context until it looks for them. */
export const hubTools = (ctx: ServerContext, signal: AbortSignal): AgentTool[] => [
  agentTool({
    name: 'search_tools',
    description:
      'Lists what you can do with the services that are connected to this workspace: the best tools with their arguments, and the names of others. Of those that didn’t fit it only tells how many there are (unlisted). Narrow it down by provider or by words; search for a name to get that tool’s arguments.',
    input: z.object({ provider: z.string().optional(), query: z.string().optional() }),
    effect: 'read',
    call(caller, { provider = '', query = '' }) {
      const wanted = provider.trim().toLowerCase();
      const offered = toolHub(ctx)
        .toolsFor(caller)
        .filter((tool) => !wanted || tool.provider === wanted || tool.service.toLowerCase() === wanted);
      const found = ranked(offered, query);
      const described = found.slice(0, MAX_IN_FULL).map(({ name, service, description, inputSchema }) => ({
        name,
        service,
        description,
        arguments: inputSchema(),
      }));
      const tools = fitting(described, FULL_BYTES);
      const others = found.slice(tools.length).map(({ name }) => name);
      const more = fitting(others, NAMES_BYTES);
      const unlisted = others.length - more.length;
      return ownText({ tools, more, ...(unlisted > 0 && { unlisted }) });
    },
  }),
  agentTool({
    name: 'call_tool',
    description: 'Calls a tool that search_tools has listed, by its whole name.',
    input: z.object({ name: z.string(), arguments: z.record(z.string(), z.unknown()).default({}) }),
    effect: 'proxy',
    call: (caller, input) => toolHub(ctx).call(caller, input.name, input.arguments, signal),
  }),
];
