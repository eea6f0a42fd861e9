import { z } from 'zod';
import type { ServerContext } from '../core/app';
import { Failure, forbidden } from '../core/failure';
import { requireManager, workspaceOf } from '../workspaces/workspace-of';
import { appCredentials, appRequest } from './app-request';
import { githubRequest } from './client';
import { FLOW_MS, type Flow, flows } from './flows';
import { saveInstallation } from './installation';
import { exchangeCode } from './oauth';

const PAGE = 100;
const MAX_PAGES = 20;

const appRecord = z.object({ slug: z.string().min(1) });
const installationList = z.object({
  installations: z.array(
    z.object({ id: z.number(), app_slug: z.string(), account: z.object({ login: z.string() }).nullable().catch(null) }),
  ),
});
const botUser = z.object({ avatar_url: z.string().startsWith('https://') });

/** The address at GitHub where the person chooses the account to install the App on. */
export async function startAppInstall(ctx: ServerContext, personId: string, orgId: string): Promise<string> {
  const app = appRecord.safeParse((await appRequest(ctx, 'GET', '/app')).body);
  if (!app.success) throw new Failure(502, 'GitHub didn’t say where its App is installed from. Try again later.');
  const flow: Flow = { kind: 'app', person_id: personId, org_id: orgId, return_to: null };
  const state = flows.issue(ctx.db, flow, FLOW_MS);
  return `${ctx.config.githubWeb}/apps/${encodeURIComponent(app.data.slug)}/installations/new?state=${state}`;
}

/** The id is only a number in an address: it counts when GitHub lists it for the user who came back. */
async function installationOfUser(ctx: ServerContext, token: string, wantedId: string) {
  for (let page = 1; page <= MAX_PAGES; page++) {
    const { body } = await githubRequest(ctx, token, 'GET', `/user/installations?per_page=${PAGE}&page=${page}`);
    const list = installationList.safeParse(body).data?.installations;
    if (!list) throw new Failure(502, 'GitHub didn’t list your installations. Try again later.');
    const found = list.find(({ id }) => String(id) === wantedId);
    if (found) return found;
    if (list.length < PAGE) break;
  }
  throw forbidden('GitHub doesn’t list that installation for your account.');
}

/** The App posts as a user of its own, whose picture is the App's. The installation works without one. */
async function appAvatar(ctx: ServerContext, token: string, slug: string): Promise<string | null> {
  const path = `/users/${encodeURIComponent(`${slug}[bot]`)}`;
  const response = await githubRequest(ctx, token, 'GET', path).catch(() => null);
  return botUser.safeParse(response?.body).data?.avatar_url ?? null;
}

export async function finishAppInstall(
  ctx: ServerContext,
  { person_id, org_id }: Flow,
  code: string,
  installationId: string,
): Promise<void> {
  const token = await exchangeCode(ctx, appCredentials(ctx), code);
  const { id, account, app_slug } = await installationOfUser(ctx, token, installationId);
  const avatar_url = await appAvatar(ctx, token, app_slug);
  // GitHub may have taken its time.
  requireManager(workspaceOf(ctx.db, { id: person_id }, org_id));
  saveInstallation(ctx.db, { org_id, installation_id: id, account_login: account?.login ?? null, avatar_url });
}
