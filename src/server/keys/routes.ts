/*
 * Binds the endpoints for keys, sign-in modes, GitHub, repositories, the sandbox account and usage
 * to the functions that do the work. A handler for one workspace gets it from `workspaceOf`, and
 * those that change a workspace's own settings go through `managed`, which adds `requireManager`.
 * The handlers under `/auth` that save or clear a key act on the person's own id and need no
 * workspace. Changes to GitHub or the sandbox account are followed by a fresh read of the state,
 * which becomes the answer.
 */
import type { KeyProvider } from '../../common/agent-tools';
import { keyEndpoints } from '../../common/api/keys';
import type { App, Person, ServerContext } from '../core/app';
import { conflict, forbidden } from '../core/failure';
import { serve } from '../core/serve';
import { requireManager, workspaceOf } from '../workspaces/workspace-of';
import { authStatus, namedKeyState } from './auth-status';
import { connectGithub, disconnectGithub, githubStatus } from './github';
import { clearKey, keyOwner, keySlots, storeKey } from './provider-keys';
import { cursorRepositories, githubRepositories } from './repositories';
import { clearSandboxKey, sandboxAccount, storeSandboxKey, UNAVAILABLE } from './sandbox-account';
import { setSignInMode, signInModes } from './sign-in-modes';
import { entitlements, tokenUsage } from './usage';

export function keyRoutes(api: App, ctx: ServerContext): void {
  const { db } = ctx;
  // The gate for changes to a workspace. It hands back the workspace, so that handlers go on with
  // the checked one and not with the id from the request.
  const managed = (person: Person, orgId?: string | null) => requireManager(workspaceOf(db, person, orgId));
  // Checks first, then picks the owner id. For a personal workspace that is the person's id, so
  // `PUT /orgs/:id/cursor-key` there writes the same row as `POST /auth/byok-key`.
  const orgKeyOwner = (person: Person, orgId: string) => keyOwner(managed(person, orgId), person);
  // The name, as in 'cursorKey' or 'userByok', goes to `namedKeyState` along with the stored key's
  // state; it plays no part in what is stored.
  const saveKey = <Name extends string>(name: Name, ownerId: string, provider: KeyProvider, apiKey: string) =>
    namedKeyState(name, storeKey(ctx, ownerId, provider, apiKey));

  serve(api, keyEndpoints, {
    'GET /auth/status': ({ person, query }) => authStatus(ctx, workspaceOf(db, person, query.orgId), person.id),
    'PUT /auth/cli-auth-mode': ({ person, body }) => {
      // The mode is written before `signInModes` reads the table again, so the answer includes the
      // change.
      setSignInMode(db, person.id, body.provider, body.mode);
      return signInModes(db, person.id);
    },
    'GET /workspace': ({ person, query }) => {
      // One lookup serves both parts of the answer, so the GitHub status and the key slots are
      // about the same workspace.
      const workspace = workspaceOf(db, person, query.orgId);
      return { github: githubStatus(ctx, workspace), keys: keySlots(db, workspace, person) };
    },

    'POST /auth/byok-key': ({ person, body }) => saveKey('userByok', person.id, 'cursor', body.apiKey),
    'DELETE /auth/byok-key': ({ person }) => clearKey(db, person.id, 'cursor'),
    'POST /auth/anthropic-byok-key': ({ person, body }) =>
      saveKey('userAnthropicByok', person.id, 'anthropic', body.apiKey),
    'DELETE /auth/anthropic-byok-key': ({ person }) => clearKey(db, person.id, 'anthropic'),
    'POST /auth/openai-byok-key': ({ person, body }) => saveKey('userOpenaiByok', person.id, 'openai', body.apiKey),
    'DELETE /auth/openai-byok-key': ({ person }) => clearKey(db, person.id, 'openai'),

    'PUT /orgs/:id/cursor-key': ({ person, params, body }) =>
      saveKey('cursorKey', orgKeyOwner(person, params.id), 'cursor', body.apiKey),
    'DELETE /orgs/:id/cursor-key': ({ person, params }) => clearKey(db, orgKeyOwner(person, params.id), 'cursor'),
    'PUT /orgs/:id/anthropic-key': ({ person, params, body }) =>
      saveKey('anthropicKey', orgKeyOwner(person, params.id), 'anthropic', body.apiKey),
    'DELETE /orgs/:id/anthropic-key': ({ person, params }) => clearKey(db, orgKeyOwner(person, params.id), 'anthropic'),
    'PUT /orgs/:id/openai-key': ({ person, params, body }) =>
      saveKey('openaiKey', orgKeyOwner(person, params.id), 'openai', body.apiKey),
    'DELETE /orgs/:id/openai-key': ({ person, params }) => clearKey(db, orgKeyOwner(person, params.id), 'openai'),

    'GET /workspace/github': ({ person, query }) => githubStatus(ctx, workspaceOf(db, person, query.orgId)),
    'POST /workspace/github': async ({ person, body }) => {
      const workspace = managed(person, body.orgId);
      // Awaited, so that the status below is read after the connection has been made, and a
      // failure reaches the caller in place of a status.
      await connectGithub(ctx, person, workspace.id, body.token);
      return githubStatus(ctx, workspace);
    },
    'DELETE /workspace/github': ({ person, query }) => {
      const workspace = managed(person, query.orgId);
      disconnectGithub(ctx, workspace);
      return githubStatus(ctx, workspace);
    },
    'GET /workspace/github/repos': async ({ person, query }) => ({
      repositories: await githubRepositories(ctx, workspaceOf(db, person, query.orgId)),
    }),
    'POST /repositories': async ({ person, body }) => ({
      repositories: await cursorRepositories(ctx, person, workspaceOf(db, person, body.orgId)),
    }),

    'GET /workspace/sandbox-account': ({ person, query }) => sandboxAccount(ctx, workspaceOf(db, person, query.orgId)),
    'PUT /workspace/sandbox-account': ({ person, body }) => {
      // The check comes before the look at `enabled`, so switching off needs the same right as
      // switching on.
      const workspace = managed(person, body.orgId);
      // Switching on ends in this conflict. Switching off writes nothing, since `sandboxAccount`
      // reports `enabled: false` whatever is stored.
      if (body.enabled) throw conflict(UNAVAILABLE);
      return sandboxAccount(ctx, workspace);
    },
    'PUT /workspace/sandbox-account/key': async ({ person, body }) => {
      const workspace = managed(person, body.orgId);
      // Gets the id and not the workspace, because `storeSandboxKey` looks the workspace up again
      // once the outside service has answered.
      await storeSandboxKey(ctx, person, workspace.id, body);
      return sandboxAccount(ctx, workspace);
    },
    'DELETE /workspace/sandbox-account/key': ({ person, query }) => {
      const workspace = managed(person, query.orgId);
      // Cleared before the state is read, so the answer shows the account as not configured.
      clearSandboxKey(ctx, workspace);
      return sandboxAccount(ctx, workspace);
    },

    'GET /orgs/:id/entitlements': ({ person, params }) => entitlements(ctx, workspaceOf(db, person, params.id), person),
    'GET /orgs/:id/token-usage': ({ person, params, query }) =>
      tokenUsage(db, workspaceOf(db, person, params.id).id, query.days),
    'POST /admin/orgs/:id/wallet': () => {
      // Refuses every call, whoever makes it; `entitlements` tells the same with `canCreditWallet:
      // false`.
      throw forbidden('This server charges nothing, so there is no wallet to fill.');
    },
  });
}
