import { BACKEND_NAMES } from '../../common/backend-names';
import type { AgentBackendKind, AgentToolId, AgentToolInfo, ModelOption } from '../../common/worker';
import type { AgentBackendOption } from '../../common/workspaces';
import { detectAgentTools } from '../../main/worker/agent-tools';
import { listModels } from '../../main/worker/models/models';
import { refusesRoot } from '../../main/worker/refuses-root';
import type { ServerContext } from '../core/app';
import { hostsAgents } from '../core/config';
import { perServer } from '../core/per-server';
import { keysOf } from '../keys/backend-keys';
import { choosesPlan } from '../keys/sign-in-modes';
import type { Workspace } from '../workspaces/workspace-of';
import { HOSTS_NONE } from './hosted';

const BACKENDS: { backend: AgentBackendKind; tool: AgentToolId }[] = [
  { backend: 'cursor', tool: 'cursor' },
  { backend: 'claude-code', tool: 'claude' },
  { backend: 'codex', tool: 'codex' },
  { backend: 'opencode', tool: 'opencode' },
];

const AUTO: ModelOption = { id: 'auto', displayName: 'Auto' };
const TOOLS_MS = 60_000;
const MODELS_MS = 10 * 60_000;

/** Keeps an answer for a while: each question starts programs. */
function remember<T>(ask: () => Promise<T>, forMs: number): () => Promise<T> {
  let kept: { answer: Promise<T>; until: number } | null = null;
  return () => {
    if (!kept || kept.until < Date.now()) {
      const answer = ask();
      kept = { answer, until: Date.now() + forMs };
      answer.catch(() => {
        kept = null;
      });
    }
    return kept.answer;
  };
}

/** The agent tools of this server's own computer. */
const installed = perServer(() => ({
  tools: remember(detectAgentTools, TOOLS_MS),
  models: Object.fromEntries(
    BACKENDS.map(({ backend }) => [backend, remember(() => listModels(backend), MODELS_MS)]),
  ) as Record<AgentBackendKind, () => Promise<ModelOption[]>>,
}));

export const hostedModels = (ctx: ServerContext, backend: AgentBackendKind): Promise<ModelOption[]> =>
  installed(ctx)
    .models[backend]()
    .catch(() => [AUTO]);

const KEY_NAMES: Record<AgentBackendKind, string> = {
  cursor: 'a Cursor key',
  'claude-code': 'an Anthropic key',
  codex: 'an OpenAI key',
  opencode: '',
};

/** Whether a computer with these tools can run the backend. */
export const hasBackend = (tools: AgentToolInfo[], wanted: AgentBackendKind): boolean =>
  tools.some(({ id, installed }) => installed && id === BACKENDS.find(({ backend }) => backend === wanted)?.tool);

/** What keeps this server from running a tool for anybody; null when it can. */
export async function whyNotHosted(ctx: ServerContext, backend: AgentBackendKind): Promise<string | null> {
  if (!hostsAgents(ctx)) return HOSTS_NONE;
  if (!hasBackend(await installed(ctx).tools(), backend)) {
    return `${BACKEND_NAMES[backend]} isn’t installed on the workspace’s server.`;
  }
  return backend === 'claude-code' && refusesRoot()
    ? 'Claude Code doesn’t work for root. Start the server as another user.'
    : null;
}

const hasKeyFor = (ctx: ServerContext, backend: AgentBackendKind, personId: string, orgId: string): boolean =>
  keysOf(ctx, backend, personId, orgId).some(({ key }) => key);

/** What this server can run in the background for a person of a workspace. */
export async function readyBackends(ctx: ServerContext, personId: string, orgId: string): Promise<AgentBackendKind[]> {
  const all = BACKENDS.map(({ backend }) => backend);
  const obstacles = await Promise.all(all.map((backend) => whyNotHosted(ctx, backend)));
  return all.filter(
    (backend, i) => !obstacles[i] && (backend === 'opencode' || hasKeyFor(ctx, backend, personId, orgId)),
  );
}

/** The same with all that it can't run, and the reason. */
export async function agentBackends(
  ctx: ServerContext,
  person: { id: string },
  workspace: Workspace,
): Promise<AgentBackendOption[]> {
  const tools = hostsAgents(ctx) ? await installed(ctx).tools() : [];
  return Promise.all(
    BACKENDS.map(async ({ backend }) => {
      const label = BACKEND_NAMES[backend];
      const isInstalled = hasBackend(tools, backend);
      const hasKey = hasKeyFor(ctx, backend, person.id, workspace.id);
      // A plan's sign-in lives in the home of one room's agent.
      const planNote = choosesPlan(ctx.db, person.id, backend) ? ' Background work can’t use your plan.' : '';
      const reason =
        (await whyNotHosted(ctx, backend)) ??
        (hasKey || backend === 'opencode' ? null : `Add ${KEY_NAMES[backend]} in the settings first.${planNote}`);
      return {
        backend,
        label,
        ready: reason === null,
        reason,
        auth: backend === 'opencode' && !hasKey ? 'free' : 'api_key',
        defaultModel: AUTO.id,
        models: isInstalled ? await hostedModels(ctx, backend) : [AUTO],
      };
    }),
  );
}
