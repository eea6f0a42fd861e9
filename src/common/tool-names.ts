/** The forms in which agent tools name the tools of MCP servers, and which outside provider stands behind a name. */
import type { McpToolRef } from './worker';

/** The provider named for the product's own tools. */
export const PLOVE_HUB_PROVIDER = 'plove';
const HUB_SEARCH_TOOLS = 'search_tools';
const HUB_CALL_TOOL = 'call_tool';
const OPENCODE_PLOVE_SERVERS = ['plove_room', 'plove_hub', 'plove_swarm'];
const OPENCODE_HUB_META_TOOLS = [HUB_SEARCH_TOOLS, HUB_CALL_TOOL];
const OPENCODE_SWARM_TOOLS = new Set([
  'team_list',
  'board_digest',
  'board_read',
  'board_post',
  'ask_orchestrator',
  'request_human',
  'task_list',
  'task_claim',
  'task_complete',
  'notes_write',
  'ledger_read',
  'artifact_put',
  'artifact_list',
  'artifact_get',
  'hypothesis_list',
  'hypothesis_propose',
  'hypothesis_critique',
  'record_match',
  'verify_result',
  'create_task',
  'update_task',
  'spawn_worker',
  'retire_worker',
  'update_ledger',
  'set_hypothesis_status',
  'request_phase_change',
  'declare_done',
]);

interface ServerTool {
  server: string;
  tool: string;
}

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

/** The hub passes calls on to the outside tools that a workspace has connected. */
function isPloveHubServer(server: string): boolean {
  return /plove[_-](hub|integrations)/i.test(server);
}

/** Splits the hub's combined names, "provider__tool". */
function splitBundledToolName(name: string): { provider: string; tool: string } | undefined {
  const at = name.indexOf('__');
  return at < 1 ? undefined : { provider: name.slice(0, at), tool: name.slice(at + 2) };
}

/** Which outside provider and tool a call reached, told by its server, tool name and arguments. */
export function resolveMcpToolRef(serverName: string, toolName: string, args: unknown): McpToolRef | undefined {
  const server = serverName.trim();
  const tool = toolName.trim();
  if (!server || !tool) return undefined;
  if (!isPloveHubServer(server)) {
    const provider = /^plove[_-]/i.test(server) ? PLOVE_HUB_PROVIDER : server.toLowerCase();
    return { server, provider, tool };
  }
  const input = args as { provider?: unknown; name?: unknown } | null | undefined;
  if (tool === HUB_SEARCH_TOOLS) {
    return { server, provider: trimmed(input?.provider).toLowerCase() || PLOVE_HUB_PROVIDER, tool };
  }
  const bundled = splitBundledToolName(tool === HUB_CALL_TOOL ? trimmed(input?.name) : tool);
  if (!bundled) return { server, provider: PLOVE_HUB_PROVIDER, tool };
  return { server, provider: bundled.provider.toLowerCase(), tool: bundled.tool };
}

function parseClaudeMcpToolName(name: string): ServerTool | undefined {
  const match = /^mcp__(.+?)__(.+)$/s.exec(name.trim());
  return match ? { server: match[1]!, tool: match[2]! } : undefined;
}

/** OpenCode joins server and tool by one underscore, so the product's own servers are known by name. */
export function parseOpencodeMcpToolName(rawName: string): ServerTool | undefined {
  const name = rawName.trim();
  const claudeForm = parseClaudeMcpToolName(name);
  if (claudeForm) return claudeForm;
  const server = OPENCODE_PLOVE_SERVERS.find((known) => name.startsWith(`${known}_`) && name.length > known.length + 1);
  if (server) return { server, tool: name.slice(server.length + 1) };
  if (OPENCODE_HUB_META_TOOLS.includes(name) || splitBundledToolName(name)) return { server: 'plove_hub', tool: name };
  if (OPENCODE_SWARM_TOOLS.has(name)) return { server: 'plove_swarm', tool: name };
  return /^plove_/i.test(name) ? { server: 'plove_room', tool: name } : undefined;
}

export function claudeToolIntegration(name: string, input: unknown): McpToolRef | undefined {
  const parsed = parseClaudeMcpToolName(name);
  return parsed && resolveMcpToolRef(parsed.server, parsed.tool, input);
}

export function opencodeToolIntegration(name: string, input: unknown): McpToolRef | undefined {
  const parsed = parseOpencodeMcpToolName(name);
  return parsed && resolveMcpToolRef(parsed.server, parsed.tool, input);
}

const PROVIDER_ALIASES = new Map([
  ['slackbot', 'slack'],
  ['google_calendar', 'googlecalendar'],
]);
const HUB_PROVIDER_PREFIX_RE = /^plove_(?:integrations|hub)[-_]+/;

/** The one id of a provider that goes by several. */
export function normalizeIntegrationId(raw: string): string {
  const id = raw.trim().toLowerCase();
  const key = id.replace(HUB_PROVIDER_PREFIX_RE, '') || id;
  return PROVIDER_ALIASES.get(key) ?? key;
}
