/** The tools that agents are run with, as people know them. */
import {
  AGENT_BACKENDS,
  AGENT_TOOLS,
  type AgentBackendKind,
  isAgentBackend,
  knownBackend,
} from '../../../common/agent-tools';
import type { AgentBackendOption } from '../../../common/workspaces';
import { resolveAgentBackendProvider } from '../logos/model-provider-logo';

export const parseCloudBackend = (value: unknown): AgentBackendKind | null => (isAgentBackend(value) ? value : null);

export const cloudBackendName = (backend: string | null | undefined): string => AGENT_TOOLS[knownBackend(backend)].name;
export const backendShortLabel = (backend: string | null | undefined): string =>
  cloudBackendName(backend).split(' ')[0]!;
export const cloudBackendLogo = (backend: string | null | undefined) =>
  resolveAgentBackendProvider(knownBackend(backend));

/** The tools' names in a sentence: "Claude Code, Codex, and OpenCode". */
export const toolNames = (word: 'and' | 'or', backends: readonly AgentBackendKind[] = AGENT_BACKENDS): string =>
  new Intl.ListFormat('en', { type: word === 'and' ? 'conjunction' : 'disjunction' }).format(
    backends.map(cloudBackendName),
  );

/** The preferred backend if it is ready, else the first that is; with none ready still the preferred one. */
export function pickReadyBackend(
  options: readonly AgentBackendOption[] | null | undefined,
  preferred?: string | null,
): AgentBackendOption | null {
  const wanted = options?.find(({ backend }) => backend === preferred);
  if (wanted?.ready) return wanted;
  return options?.find(({ ready }) => ready) ?? wanted ?? options?.[0] ?? null;
}
