import { z } from 'zod';
import type { GithubStatus } from '../../common/workspaces';
import type { ServerContext } from '../core/app';
import { Failure } from '../core/failure';
import { keyHint } from '../core/secrets';
import { isManager, requireManager, type Workspace, workspaceOf } from '../workspaces/workspace-of';
import { checkOutside } from './outside-check';
import { readKey } from './provider-keys';

interface Connection {
  sealed: string;
  hint: string;
  login: string;
  avatar_url: string | null;
  is_refused: number;
}

const connectionOf = ({ db }: ServerContext, orgId: string) =>
  db.prepare<[string], Connection>('SELECT * FROM github_connections WHERE org_id = ?').get(orgId);

const installationOf = ({ db }: ServerContext, orgId: string) =>
  db
    .prepare<[string], Record<'account_login' | 'avatar_url', string | null>>(
      'SELECT account_login, avatar_url FROM github_installations WHERE org_id = ?',
    )
    .get(orgId);

/** The workspace's GitHub token, for reading repositories and for git. Null while GitHub isn't connected. */
export function githubToken(ctx: ServerContext, orgId: string): string | null {
  const connection = connectionOf(ctx, orgId);
  return connection ? ctx.secrets.open(connection.sealed) : null;
}

/** Notes that GitHub refuses this token, and says whether that is news of the workspace's. */
export const noteRefusedToken = (ctx: ServerContext, orgId: string, token: string): boolean =>
  githubToken(ctx, orgId) === token &&
  ctx.db.prepare('UPDATE github_connections SET is_refused = 1 WHERE org_id = ? AND is_refused = 0').run(orgId)
    .changes > 0;

/** Whose token that is. */
export const githubLogin = (ctx: ServerContext, orgId: string): string | undefined => connectionOf(ctx, orgId)?.login;

/** The member of a workspace whose own GitHub account that is, which is the connection of their personal workspace. */
export const memberWithLogin = (db: ServerContext['db'], orgId: string, login: string): string | null =>
  db
    .prepare<string[], string>(
      `SELECT m.person_id FROM github_connections c JOIN orgs o ON o.id = c.org_id
       JOIN members m ON m.person_id = o.personal_of AND m.org_id = ? WHERE c.login = ? COLLATE NOCASE`,
    )
    .pluck()
    .get(orgId, login) ?? null;

export function githubStatus(ctx: ServerContext, workspace: Workspace): GithubStatus {
  const connection = connectionOf(ctx, workspace.id);
  const appAvailable = ctx.config.githubApp !== null;
  const app = appAvailable ? installationOf(ctx, workspace.id) : undefined;
  return {
    connected: connection !== undefined,
    ...(connection && { login: connection.login, hint: connection.hint }),
    ...(connection?.avatar_url && { avatarUrl: connection.avatar_url }),
    ...(connection?.is_refused && { isRefused: true }),
    canManage: isManager(workspace),
    oauthAvailable: ctx.config.githubOauth !== null,
    appAvailable,
    appConnected: app !== undefined,
    ...(app?.account_login && { appAccountLogin: app.account_login }),
    ...(app?.avatar_url && { appAvatarUrl: app.avatar_url }),
  };
}

const githubUser = z.object({
  login: z.string().min(1),
  avatar_url: z.string().startsWith('https://').nullish().catch(null),
});

/** Checks a token with GitHub and stores it, if the person still manages the workspace by then. */
export async function connectGithub(
  ctx: ServerContext,
  person: { id: string },
  orgId: string,
  text: string,
): Promise<void> {
  const token = readKey(text, 'GitHub token');
  const answer = await checkOutside('GitHub', `${ctx.config.githubApi}/user`, { Authorization: `Bearer ${token}` });
  const user = githubUser.safeParse(answer);
  if (!user.success) throw new Failure(502, 'GitHub didn’t say whose token that is. Try again later.');
  const workspace = requireManager(workspaceOf(ctx.db, person, orgId));
  ctx.db
    .prepare(
      'INSERT OR REPLACE INTO github_connections (org_id, sealed, hint, login, avatar_url) VALUES (?, ?, ?, ?, ?)',
    )
    .run(workspace.id, ctx.secrets.seal(token), keyHint(token), user.data.login, user.data.avatar_url ?? null);
}

export const disconnectGithub = (ctx: ServerContext, workspace: Workspace) =>
  ctx.db.prepare('DELETE FROM github_connections WHERE org_id = ?').run(workspace.id);
