import { AGENT_BACKENDS, AGENT_TOOLS, type KeyProvider, tooOldText } from '../../common/agent-tools';
import type { AgentBackendKind, AgentToolInfo, ModelOption } from '../../common/worker';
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
    AGENT_BACKENDS.map((backend) => [backend, remember(() => listModels(backend), MODELS_MS)]),
  ) as Record<AgentBackendKind, () => Promise<ModelOption[]>>,
}));

export const hostedModels = (ctx: ServerContext, backend: AgentBackendKind): Promise<ModelOption[]> =>
  installed(ctx)
    .models[backend]()
    .catch(() => [AUTO]);

const KEY_NAMES: Record<KeyProvider, string> = {
  cursor: 'a Cursor key',
  anthropic: 'an Anthropic key',
  openai: 'an OpenAI key',
};

/** Whether a computer with these tools can run the backend, also where it must ask before it acts. */
export const hasBackend = (tools: AgentToolInfo[], wanted: AgentBackendKind, mustAsk = false): boolean =>
  tools.some(({ id, installed }) => installed && id === AGENT_TOOLS[wanted].id) &&
  !outdatedTool(tools, wanted, mustAsk);

/** What to do about a tool that is too old for a run; "" when it isn't. Workers judge by the same record. */
export function outdatedTool(tools: AgentToolInfo[], wanted: AgentBackendKind, mustAsk: boolean): string {
  const { id, name } = AGENT_TOOLS[wanted];
  const tool = tools.find((tool) => tool.id === id);
  return tool && (mustAsk || tool.tooOld === 'to run') ? tooOldText(name, tool) : '';
}

/** What keeps this server from running a tool for anybody; null when it can. */
export async function whyNotHosted(ctx: ServerContext, backend: AgentBackendKind): Promise<string | null> {
  if (!hostsAgents(ctx)) return HOSTS_NONE;
  const tools = await installed(ctx).tools();
  if (!hasBackend(tools, backend)) {
    const outdated = outdatedTool(tools, backend, false);
    if (outdated) return `${outdated} on the workspace’s server.`;
    return `${AGENT_TOOLS[backend].name} isn’t installed on the workspace’s server.`;
  }
  return backend === 'claude-code' && refusesRoot()
    ? 'Claude Code doesn’t work for root. Start the server as another user.'
    : null;
}

const hasKeyFor = (ctx: ServerContext, backend: AgentBackendKind, personId: string, orgId: string): boolean =>
  keysOf(ctx, backend, personId, orgId).some(({ key }) => key);

/** What this server can run in the background for a person of a workspace: with a key, and with free models alone. */
export async function readyBackends(ctx: ServerContext, personId: string, orgId: string) {
  const obstacles = await Promise.all(AGENT_BACKENDS.map((backend) => whyNotHosted(ctx, backend)));
  const hosted = AGENT_BACKENDS.filter((_, i) => !obstacles[i]);
  const withKey = hosted.filter((backend) => hasKeyFor(ctx, backend, personId, orgId));
  return {
    withKey,
    free: hosted.filter((backend) => AGENT_TOOLS[backend].hasFreeModels && !withKey.includes(backend)),
  };
}

/** The same with all that it can't run, and the reason. */
export async function agentBackends(
  ctx: ServerContext,
  person: { id: string },
  workspace: Workspace,
): Promise<AgentBackendOption[]> {
  const tools = hostsAgents(ctx) ? await installed(ctx).tools() : [];
  return Promise.all(
    AGENT_BACKENDS.map(async (backend) => {
      const { name: label, keys, hasFreeModels } = AGENT_TOOLS[backend];
      const isInstalled = hasBackend(tools, backend);
      const hasKey = hasKeyFor(ctx, backend, person.id, workspace.id);
      // A plan's sign-in lives in the home of one room's agent.
      const planNote = choosesPlan(ctx.db, person.id, backend) ? ' Background work can’t use your plan.' : '';
      const reason =
        (await whyNotHosted(ctx, backend)) ??
        (hasKey || hasFreeModels
          ? null
          : `Add ${keys.map((provider) => KEY_NAMES[provider]).join(' or ')} in the settings first.${planNote}`);
      return {
        backend,
        label,
        ready: reason === null,
        reason,
        auth: hasFreeModels && !hasKey ? 'free' : 'api_key',
        defaultModel: AUTO.id,
        models: isInstalled ? await hostedModels(ctx, backend) : [AUTO],
      };
    }),
  );
}
