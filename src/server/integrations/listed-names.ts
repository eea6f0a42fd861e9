import { fullToolName, type IntegrationPolicy } from '../../common/integrations';
import type { ServerContext } from '../core/app';
import { type ConnectionRow, customConnectionsIn, secretOf } from './connection';
import { type ToolRow, toolsOf } from './connection-tool';
import { changePolicy, policyOf } from './policy';

type Tool = Pick<ToolRow, 'name' | 'remote_name'>;

/** Without user and query, which may hold a secret, and the same however its end was typed. */
function addressOf(ctx: ServerContext, row: ConnectionRow): string {
  const secret = secretOf(ctx, row);
  const { origin, pathname } = new URL(secret?.url ?? `http://${row.host}`);
  return origin + pathname.replace(/\/+$/, '');
}

/** How the policy's lists name a tool while its server isn't connected. Commas separate their lines. */
const absentName = ({ remote_name }: Tool, address: string) => `${remote_name} at ${address}`.replaceAll(',', '%2C');

const fullNameOf = ({ name }: Pick<Tool, 'name'>) => fullToolName('custom', name);

/** What is blocked of a server stays so once its connection leads to another address, where the names go on holding. */
export function keepBlocksAtAddress(ctx: ServerContext, row: ConnectionRow): void {
  const { blockedTools } = policyOf(ctx.db, row.org_id);
  if (row.provider !== 'custom' || blockedTools.length === 0) return;
  const blocked = toolsOf(ctx.db, row.id).filter((tool) => blockedTools.includes(fullNameOf(tool)));
  const there = blocked.map((tool) => absentName(tool, addressOf(ctx, row)));
  changePolicy(ctx, row.org_id, { blockedTools: [...new Set([...blockedTools, ...there])] });
}

/**
 * Custom tools pass their names on to those of other servers, but what an admin has blocked or allowed by such a name
 * stays with the server and tool that it was meant for. Called with each change of a connection's tools.
 */
export function keepListedTools(ctx: ServerContext, row: ConnectionRow, before: Tool[], after: Tool[]): void {
  if (row.provider !== 'custom') return;
  const policy = policyOf(ctx.db, row.org_id);
  if (policy.blockedTools.length + policy.toolAllowlist.length === 0) return;
  const address = addressOf(ctx, row);
  const isIn = (tools: Tool[], { remote_name }: Tool) => tools.some((tool) => tool.remote_name === remote_name);

  const renamed = new Map([
    ...before
      .filter((tool) => !isIn(after, tool))
      .map((tool) => [fullNameOf(tool), absentName(tool, address)] as const),
    ...after
      .filter((tool) => !isIn(before, tool))
      .map((tool) => [absentName(tool, address), fullNameOf(tool)] as const),
  ]);
  const rename = (names: string[]) => [...new Set(names.map((name) => renamed.get(name) ?? name))];
  const blockedTools = rename(policy.blockedTools);
  // The same server may be connected a second time.
  const twins = customConnectionsIn(ctx.db, row.org_id).filter(
    (other) => other.id !== row.id && other.host === row.host && addressOf(ctx, other) === address,
  );
  for (const twin of twins.flatMap(({ id }) => toolsOf(ctx.db, id))) {
    const added = after.find((tool) => tool.remote_name === twin.remote_name && !isIn(before, tool));
    if (added && blockedTools.includes(fullNameOf(twin))) blockedTools.push(fullNameOf(added));
  }
  const lists: Partial<IntegrationPolicy> = { blockedTools, toolAllowlist: rename(policy.toolAllowlist) };
  changePolicy(ctx, row.org_id, lists);
}
