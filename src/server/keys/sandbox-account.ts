import type { SandboxAccount } from '../../common/api/keys';
import type { ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { keyHint } from '../core/secrets';
import { isManager, type Workspace } from '../workspaces/workspace-of';
import { checkOutside } from './outside-check';
import { readKey } from './provider-keys';

interface AccountRow {
  sealed: string;
  workspace: string;
  hint: string;
  enabled: number;
}

const accountOf = ({ db }: ServerContext, orgId: string) =>
  db.prepare<[string], AccountRow>('SELECT * FROM sandbox_accounts WHERE org_id = ?').get(orgId);

export function sandboxAccount(ctx: ServerContext, workspace: Workspace): SandboxAccount {
  const account = accountOf(ctx, workspace.id);
  return {
    configured: account !== undefined,
    enabled: account?.enabled === 1,
    canManage: isManager(workspace),
    ...(account && { hint: account.hint }),
  };
}

/** The account on which the workspace wants its cloud agents to run; null when it leaves that to this server. */
export function sandboxForRun(ctx: ServerContext, orgId: string): { apiKey: string; workspace: string } | null {
  const account = accountOf(ctx, orgId);
  const apiKey = account?.enabled ? ctx.secrets.open(account.sealed) : null;
  return account && apiKey ? { apiKey, workspace: account.workspace } : null;
}

export async function storeSandboxKey(
  ctx: ServerContext,
  org: Workspace,
  input: { apiKey: string; workspace: string },
): Promise<void> {
  const apiKey = readKey(input.apiKey, 'Blaxel key');
  const workspace = readKey(input.workspace, 'workspace name');
  await checkOutside('Blaxel', `${ctx.config.sandboxApi}/sandboxes`, {
    Authorization: `Bearer ${apiKey}`,
    'X-Blaxel-Workspace': workspace,
  });
  ctx.db
    .prepare(
      `INSERT INTO sandbox_accounts (org_id, sealed, workspace, hint, enabled) VALUES (?, ?, ?, ?, 0)
       ON CONFLICT DO UPDATE SET sealed = excluded.sealed, workspace = excluded.workspace, hint = excluded.hint`,
    )
    .run(org.id, ctx.secrets.seal(apiKey), workspace, keyHint(apiKey));
}

export function enableSandboxAccount(ctx: ServerContext, { id }: Workspace, enabled: boolean): void {
  if (enabled && !accountOf(ctx, id)) throw conflict('Add a Blaxel key first.');
  ctx.db.prepare('UPDATE sandbox_accounts SET enabled = ? WHERE org_id = ?').run(+enabled, id);
}

export const clearSandboxKey = (ctx: ServerContext, { id }: Workspace) =>
  ctx.db.prepare('DELETE FROM sandbox_accounts WHERE org_id = ?').run(id);
