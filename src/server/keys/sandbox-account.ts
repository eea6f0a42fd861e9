import type { Workshop } from '../core/app';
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

const accountOf = ({ db }: Workshop, orgId: string) =>
  db.prepare<[string], AccountRow>('SELECT * FROM sandbox_accounts WHERE org_id = ?').get(orgId);

export function sandboxAccount(shop: Workshop, workspace: Workspace) {
  const account = accountOf(shop, workspace.id);
  return {
    configured: account !== undefined,
    enabled: account?.enabled === 1,
    canManage: isManager(workspace),
    ...(account && { hint: account.hint }),
  };
}

/** The account on which the workspace wants its cloud agents to run; null when it leaves that to this server. */
export function sandboxForRun(shop: Workshop, orgId: string): { apiKey: string; workspace: string } | null {
  const account = accountOf(shop, orgId);
  const apiKey = account?.enabled ? shop.secrets.open(account.sealed) : null;
  return account && apiKey ? { apiKey, workspace: account.workspace } : null;
}

export async function storeSandboxKey(
  shop: Workshop,
  org: Workspace,
  input: { apiKey: string; workspace: string },
): Promise<void> {
  const apiKey = readKey(input.apiKey, 'Blaxel key');
  const workspace = readKey(input.workspace, 'workspace name');
  await checkOutside('Blaxel', `${shop.config.sandboxApi}/sandboxes`, {
    Authorization: `Bearer ${apiKey}`,
    'X-Blaxel-Workspace': workspace,
  });
  shop.db
    .prepare(
      `INSERT INTO sandbox_accounts (org_id, sealed, workspace, hint, enabled) VALUES (?, ?, ?, ?, 0)
       ON CONFLICT DO UPDATE SET sealed = excluded.sealed, workspace = excluded.workspace, hint = excluded.hint`,
    )
    .run(org.id, shop.secrets.seal(apiKey), workspace, keyHint(apiKey));
}

export function enableSandboxAccount(shop: Workshop, { id }: Workspace, enabled: boolean): void {
  if (enabled && !accountOf(shop, id)) throw conflict('Add a Blaxel key first.');
  shop.db.prepare('UPDATE sandbox_accounts SET enabled = ? WHERE org_id = ?').run(+enabled, id);
}

export const clearSandboxKey = (shop: Workshop, { id }: Workspace) =>
  shop.db.prepare('DELETE FROM sandbox_accounts WHERE org_id = ?').run(id);
