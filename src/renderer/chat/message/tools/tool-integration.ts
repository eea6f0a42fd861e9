/** Which outside provider a tool call reached, or else which kind of built-in work it is. */
import type { ChatMessage } from '../../../../common/chat';
import { parseObject } from '../../../../common/tool-detail';
import {
  normalizeIntegrationId,
  PLOVE_HUB_PROVIDER,
  parseOpencodeMcpToolName,
  resolveMcpToolRef,
} from '../../../../common/tool-names';
import { normalizeToolName, type ToolCategory, toolCategoryFor } from '../../timeline/tool-message';

export interface ToolIntegrationRef {
  provider: string;
  tool: string;
}

export type ToolMessage = Pick<ChatMessage, 'toolName' | 'content' | 'diffPatch' | 'todos' | 'integration'>;

const META_TOOLS = new Set(['calltool', 'searchtools', 'callmcptool', 'getmcptools', 'listmcptools']);
const BRAND_IDS = [
  ...['exa', 'slack', 'slackbot', 'linear', 'notion', 'github', 'gmail', 'sentry', 'reddit', 'posthog', 'firecrawl'],
  ...['googlecalendar', 'googledocs', 'googledrive'],
];
/** Bounded, since it runs over whatever a tool has printed. */
const BUNDLED_TOOL_MEMBER_RE = /"(?:name|toolName)"\s*:\s*"([a-z\d][\w-]{0,100}?)__([a-z\d][\w-]{0,200})"/i;

const compact = (name: string) => name.replace(/[\s_-]/g, '').toLowerCase();

function brandFromToolName(name: string): ToolIntegrationRef | undefined {
  const lower = name.toLowerCase();
  const id = BRAND_IDS.find((brand) => lower.startsWith(`${brand}_`) && lower.length > brand.length + 1);
  return id ? { provider: normalizeIntegrationId(id), tool: name.slice(id.length + 1) } : undefined;
}

function isPloveHubTool(toolName?: string): boolean {
  const name = compact(normalizeToolName(toolName));
  return META_TOOLS.has(name) || name.includes('mcp');
}

/** A tool of our own servers may still be named after the provider that it reaches. */
function refine({ provider: raw, tool }: ToolIntegrationRef): ToolIntegrationRef {
  const provider = normalizeIntegrationId(raw);
  return (provider === PLOVE_HUB_PROVIDER && brandFromToolName(tool)) || { provider, tool };
}

export function resolveToolIntegration({
  integration,
  toolName,
  content,
}: ToolMessage): ToolIntegrationRef | undefined {
  if (typeof integration?.provider === 'string' && typeof integration.tool === 'string') return refine(integration);
  const name = normalizeToolName(toolName);
  const parsed = parseOpencodeMcpToolName(name);
  const ref = parsed && resolveMcpToolRef(parsed.server, parsed.tool, parseObject(content.trim()));
  if (ref) return refine(ref);
  const brand = brandFromToolName(name);
  if (brand || !isPloveHubTool(toolName)) return brand;
  const member = BUNDLED_TOOL_MEMBER_RE.exec(content);
  return member ? { provider: normalizeIntegrationId(member[1]!), tool: member[2]! } : undefined;
}

function ploveToolCategory(tool: string): string {
  const name = compact(tool);
  if (/handoff|delegate|transfer/.test(name)) return 'handoff';
  return /memory|recall|remember/.test(name) ? 'memory' : PLOVE_HUB_PROVIDER;
}

const BUILTIN_CATEGORIES: Record<ToolCategory, string> = {
  search: 'search',
  read: 'search',
  terminal: 'executor',
  edit: 'edit',
  todo: 'memory',
  other: PLOVE_HUB_PROVIDER,
};

function builtinCategory(message: ToolMessage): string {
  const byName = ploveToolCategory(normalizeToolName(message.toolName));
  if (byName !== PLOVE_HUB_PROVIDER || isPloveHubTool(message.toolName)) return byName;
  return BUILTIN_CATEGORIES[toolCategoryFor(message)];
}

/** The provider's id for an outside tool; else "plove", "handoff", "memory", "search", "executor" or "edit". */
export function categoryOf(message: ToolMessage, ref: ToolIntegrationRef | undefined): string {
  if (!ref) return builtinCategory(message);
  return ref.provider === PLOVE_HUB_PROVIDER ? ploveToolCategory(ref.tool) : ref.provider;
}
