import { z } from 'zod';
import type { ServerContext } from '../core/app';
import type { GithubClient } from '../core/config';
import { conflict, Failure } from '../core/failure';
import { sitePath } from '../core/pages/site-path';
import { connectGithub } from '../keys/github';
import { sendToGithub } from './client';
import { FLOW_MS, type Flow, flows } from './flows';

export const CALLBACK_PATH = '/github/callback';

function oauthClient({ config }: ServerContext): GithubClient {
  if (!config.githubOauth) throw conflict('This server offers no sign-in with GitHub. Paste a token instead.');
  return config.githubOauth;
}

/** The address at GitHub where the person allows access to their repositories. */
export function startOauth(ctx: ServerContext, personId: string, orgId: string, returnTo?: string | null): string {
  const flow: Flow = { kind: 'oauth', person_id: personId, org_id: orgId, return_to: sitePath(returnTo) };
  const query = new URLSearchParams({
    client_id: oauthClient(ctx).clientId,
    redirect_uri: ctx.webUrl() + CALLBACK_PATH,
    scope: 'repo',
    state: flows.issue(ctx.db, flow, FLOW_MS),
  });
  return `${ctx.config.githubWeb}/login/oauth/authorize?${query}`;
}

const grant = z.object({ access_token: z.string().min(1) });
const wrongCredentials = z.object({ error: z.literal('incorrect_client_credentials') });

/** The user's token for the code that a browser brought back. */
export async function exchangeCode(ctx: ServerContext, client: GithubClient, code: string): Promise<string> {
  const { body } = await sendToGithub(`${ctx.config.githubWeb}/login/oauth/access_token`, {
    method: 'POST',
    body: { client_id: client.clientId, client_secret: client.clientSecret, code },
  });
  const granted = grant.safeParse(body);
  if (granted.success) return granted.data.access_token;
  throw new Failure(
    502,
    wrongCredentials.safeParse(body).success
      ? 'GitHub doesn’t accept this server’s credentials. Tell whoever runs it.'
      : 'GitHub didn’t confirm the sign-in. Start again from the app.',
  );
}

export async function finishOauth(ctx: ServerContext, { person_id, org_id }: Flow, code: string): Promise<void> {
  await connectGithub(ctx, { id: person_id }, org_id, await exchangeCode(ctx, oauthClient(ctx), code));
}
