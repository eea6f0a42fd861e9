import { z } from 'zod';
import type { KeyProvider } from '../../common/workspaces';
import type { Feature } from '../core/app';
import { hostsAgents } from '../core/config';
import { forbidden } from '../core/failure';
import { requireManager, workspaceOf } from '../workspaces/workspace-of';
import { connectGithub, disconnectGithub, githubStatus } from './github';
import { clearKey, keyOwner, keySlots, keyState, storeKey } from './provider-keys';
import { cursorRepositories, githubRepositories } from './repositories';
import { clearSandboxKey, enableSandboxAccount, sandboxAccount, storeSandboxKey } from './sandbox-account';
import { keyMigrations } from './schema';
import { signInModes } from './sign-in-modes';
import { entitlements, tokenUsage } from './usage';

/** Where each provider's keys are set, and how the answers name them. */
const SLOTS: { provider: KeyProvider; ownPath: string; own: string; orgPath: string; org: string }[] = [
  { provider: 'cursor', ownPath: 'byok-key', own: 'userByok', orgPath: 'cursor-key', org: 'cursorKey' },
  {
    provider: 'anthropic',
    ownPath: 'anthropic-byok-key',
    own: 'userAnthropicByok',
    orgPath: 'anthropic-key',
    org: 'anthropicKey',
  },
  { provider: 'openai', ownPath: 'openai-byok-key', own: 'userOpenaiByok', orgPath: 'openai-key', org: 'openaiKey' },
];

type OrgRequest = { Params: { id: string } };
type OrgQuery = { Querystring: { orgId?: string } };
const orgId = z.string().nullish();
const orgParams = z.object({ id: z.string() });
const keyBody = z.object({ apiKey: z.string() });

export const keys: Feature = {
  name: 'keys',
  migrations: keyMigrations,
  register(api, ctx) {
    const { db } = ctx;

    for (const { provider, ownPath, own, orgPath, org } of SLOTS) {
      api.post(`/auth/${ownPath}`, { schema: { body: keyBody } }, ({ person, body }) => {
        const { configured, hint } = storeKey(ctx, person.id, provider, body.apiKey);
        return { [`${own}Configured`]: configured, [`${own}Hint`]: hint };
      });
      api.delete(`/auth/${ownPath}`, ({ person }, reply) => {
        clearKey(db, person.id, provider);
        return reply.status(204).send();
      });
      api.put(`/orgs/:id/${orgPath}`, { schema: { params: orgParams, body: keyBody } }, ({ person, params, body }) => {
        const workspace = requireManager(workspaceOf(db, person, params.id));
        const { configured, hint } = storeKey(ctx, keyOwner(workspace, person), provider, body.apiKey);
        return { [`${org}Configured`]: configured, [`${org}Hint`]: hint };
      });
      api.delete<OrgRequest>(`/orgs/:id/${orgPath}`, ({ person, params }, reply) => {
        const workspace = requireManager(workspaceOf(db, person, params.id));
        clearKey(db, keyOwner(workspace, person), provider);
        return reply.status(204).send();
      });
    }
    ctx.events.on('workspace-ending', (id) => {
      db.prepare('DELETE FROM provider_keys WHERE owner_id = ?').run(id);
    });

    api.get<OrgQuery>('/auth/status', ({ person, query }) => {
      const workspace = workspaceOf(db, person, query.orgId);
      const own = SLOTS.flatMap(({ provider, own: name }) => {
        const { configured, hint } = keyState(db, person.id, provider);
        return [
          [`${name}Configured`, configured],
          [`${name}Hint`, hint],
        ];
      });
      const shared = (provider: KeyProvider) =>
        !workspace.isPersonal && keyState(db, workspace.id, provider).configured;
      return {
        ...Object.fromEntries(own),
        orgAnthropicKeyConfigured: shared('anthropic'),
        orgOpenaiKeyConfigured: shared('openai'),
        // The server has no keys of its own to lend.
        serverAnthropicKeyConfigured: false,
        serverOpenaiKeyConfigured: false,
        serverKeyConfigured: shared('cursor'),
        ...signInModes(db, person.id),
        // "The cloud" is this server.
        blaxelConfigured: hostsAgents(ctx),
        byokAvailable: true,
      };
    });

    api.put(
      '/auth/cli-auth-mode',
      {
        schema: {
          body: z.object({ provider: z.enum(['anthropic', 'openai']), mode: z.enum(['api_key', 'subscription']) }),
        },
      },
      ({ person, body }) => {
        db.prepare('INSERT OR REPLACE INTO cli_auth_modes (person_id, provider, mode) VALUES (?, ?, ?)').run(
          person.id,
          body.provider,
          body.mode,
        );
        return signInModes(db, person.id);
      },
    );

    api.get<OrgQuery>('/workspace', ({ person, query }) => {
      const workspace = workspaceOf(db, person, query.orgId);
      return { github: githubStatus(ctx, workspace), keys: keySlots(db, workspace, person) };
    });

    api.get<OrgQuery>('/workspace/github', ({ person, query }) =>
      githubStatus(ctx, workspaceOf(db, person, query.orgId)),
    );
    api.post(
      '/workspace/github',
      { schema: { body: z.object({ token: z.string(), orgId }) } },
      async ({ person, body }) => {
        const workspace = requireManager(workspaceOf(db, person, body.orgId));
        await connectGithub(ctx, workspace, body.token);
        return githubStatus(ctx, workspace);
      },
    );
    api.delete<OrgQuery>('/workspace/github', ({ person, query }) => {
      const workspace = requireManager(workspaceOf(db, person, query.orgId));
      disconnectGithub(ctx, workspace);
      return githubStatus(ctx, workspace);
    });

    api.get<OrgQuery>('/workspace/sandbox-account', ({ person, query }) =>
      sandboxAccount(ctx, workspaceOf(db, person, query.orgId)),
    );
    api.put(
      '/workspace/sandbox-account',
      { schema: { body: z.object({ orgId, enabled: z.boolean() }) } },
      ({ person, body }) => {
        const workspace = requireManager(workspaceOf(db, person, body.orgId));
        enableSandboxAccount(ctx, workspace, body.enabled);
        return sandboxAccount(ctx, workspace);
      },
    );
    api.put(
      '/workspace/sandbox-account/key',
      { schema: { body: z.object({ orgId, apiKey: z.string(), workspace: z.string() }) } },
      async ({ person, body }) => {
        const workspace = requireManager(workspaceOf(db, person, body.orgId));
        await storeSandboxKey(ctx, workspace, body);
        return sandboxAccount(ctx, workspace);
      },
    );
    api.delete<OrgQuery>('/workspace/sandbox-account/key', ({ person, query }) => {
      const workspace = requireManager(workspaceOf(db, person, query.orgId));
      clearSandboxKey(ctx, workspace);
      return sandboxAccount(ctx, workspace);
    });

    api.get<OrgRequest>('/orgs/:id/entitlements', ({ person, params }) =>
      entitlements(db, workspaceOf(db, person, params.id), person),
    );
    api.get(
      '/orgs/:id/token-usage',
      {
        schema: {
          params: orgParams,
          querystring: z.object({ days: z.coerce.number().int().min(1).max(3650).default(30) }),
        },
      },
      ({ person, params, query }) => tokenUsage(db, workspaceOf(db, person, params.id).id, query.days),
    );
    api.get<OrgQuery>('/workspace/github/repos', async ({ person, query }) => ({
      repositories: await githubRepositories(ctx, workspaceOf(db, person, query.orgId)),
    }));
    api.post(
      '/repositories',
      { schema: { body: z.object({ orgId: z.string().nullish() }) } },
      async ({ person, body }) => ({
        repositories: await cursorRepositories(ctx, person, workspaceOf(db, person, body.orgId)),
      }),
    );

    api.post<OrgRequest>('/admin/orgs/:id/wallet', () => {
      throw forbidden('This server charges nothing, so there is no wallet to fill.');
    });
  },
};
