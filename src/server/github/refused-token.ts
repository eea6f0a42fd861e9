import type { ServerContext } from '../core/app';
import { transaction } from '../core/transaction';
import { noteRefusedToken } from '../keys/github';
import { notify } from '../notices/notify';
import { managersOf } from '../workspaces/workspace-of';

/** Tells those who can connect GitHub again, once for each token. Most of what needs it happens while nobody looks. */
export function notifyOfRefusedToken(ctx: ServerContext, orgId: string, token: string): void {
  transaction(ctx, () => {
    if (!noteRefusedToken(ctx, orgId, token)) return;
    notify(ctx, managersOf(ctx, orgId), {
      kind: 'run_failed',
      title: 'GitHub no longer accepts the workspace’s token',
      body: 'Until somebody connects GitHub again, agents can’t deliver their work, and merges on GitHub aren’t noticed.',
      href: `/settings?tab=github&org=${encodeURIComponent(orgId)}`,
      orgId,
    });
  });
}
