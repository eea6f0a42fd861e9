/*
 * Keeps one Blaxel account for each workspace: its key sealed, with a hint that can be shown.
 * `storeSandboxKey` tries the key at the provider before it writes, `sandboxAccount` reports the
 * state without opening the key, and `clearSandboxKey` deletes the row.
 */
import type { SandboxAccount } from '../../common/api/keys';
import type { ServerContext } from '../core/app';
import { keyHint } from '../core/secrets';
import { isManager, requireManager, type Workspace, workspaceOf } from '../workspaces/workspace-of';
import { checkOutside } from './outside-check';
import { readKey } from './provider-keys';

export const UNAVAILABLE = 'This server starts no agents at Blaxel, so the account can’t be switched on.';

export function sandboxAccount({ db }: ServerContext, workspace: Workspace): SandboxAccount {
  const account = db
    .prepare<[string], { hint: string }>('SELECT hint FROM sandbox_accounts WHERE org_id = ?')
    .get(workspace.id);
  // With no row, spreading `account` adds nothing, so the answer then has no `hint`.
  return {
    configured: account !== undefined,
    // Whatever an earlier version has stored: no agent runs there.
    enabled: false,
    canManage: isManager(workspace),
    ...account,
    unavailable: UNAVAILABLE,
  };
}

/** Checks a key with the provider and stores it, if the person still manages the workspace by then. */
export async function storeSandboxKey(
  ctx: ServerContext,
  person: { id: string },
  orgId: string,
  input: { apiKey: string; workspace: string },
): Promise<void> {
  // Both values are trimmed and checked for printable ASCII before they go into request headers.
  const apiKey = readKey(input.apiKey, 'Blaxel key');
  const workspace = readKey(input.workspace, 'workspace name');
  await checkOutside('Blaxel', `${ctx.config.sandboxApi}/sandboxes`, {
    Authorization: `Bearer ${apiKey}`,
    'X-Blaxel-Workspace': workspace,
  });
  // The request above can take up to 15 seconds, and the person's role may change meanwhile, so
  // the right is checked after it, just before the write.
  const org = requireManager(workspaceOf(ctx.db, person, orgId));
  // A second key replaces the first in the same row. `enabled` isn't in the update, so an existing
  // row keeps its value.
  ctx.db
    .prepare(
      `INSERT INTO sandbox_accounts (org_id, sealed, workspace, hint, enabled) VALUES (?, ?, ?, ?, 0)
       ON CONFLICT DO UPDATE SET sealed = excluded.sealed, workspace = excluded.workspace, hint = excluded.hint`,
    )
    .run(org.id, ctx.secrets.seal(apiKey), workspace, keyHint(apiKey));
}

export const clearSandboxKey = (ctx: ServerContext, { id }: Workspace) =>
  ctx.db.prepare('DELETE FROM sandbox_accounts WHERE org_id = ?').run(id);
