/** The tools that agents are run with, as people know them. */
import type { AgentBackendKind } from '../../../common/worker';
import type { AgentBackendOption } from '../../../common/workspaces';

const BACKENDS = {
  cursor: { name: 'Cursor', logo: 'cursor' },
  'claude-code': { name: 'Claude Code', logo: 'claude' },
  codex: { name: 'Codex', logo: 'codex' },
  opencode: { name: 'OpenCode', logo: 'opencode' },
} as const satisfies Record<AgentBackendKind, object>;

export const AGENT_BACKENDS = Object.keys(BACKENDS) as AgentBackendKind[];

export const parseCloudBackend = (value: unknown): AgentBackendKind | null =>
  typeof value === 'string' && Object.hasOwn(BACKENDS, value) ? (value as AgentBackendKind) : null;

/** What isn't named counts as Cursor, the first tool there was. */
const known = (backend: string | null | undefined) => BACKENDS[parseCloudBackend(backend) ?? 'cursor'];
export const cloudBackendName = (backend: string | null | undefined): string => known(backend).name;
export const backendShortLabel = (backend: string | null | undefined): string => known(backend).name.split(' ')[0]!;
export const cloudBackendLogo = (backend: string | null | undefined) => known(backend).logo;

/** Whether the backend is a command-line tool that signs in by itself. */
export const isCliSandboxBackend = (backend: string | null | undefined): boolean =>
  backend === 'claude-code' || backend === 'codex' || backend === 'opencode';

/** The preferred backend if it is ready, else the first that is; with none ready still the preferred one. */
export function pickReadyBackend(
  options: readonly AgentBackendOption[] | null | undefined,
  preferred?: string | null,
): AgentBackendOption | null {
  const wanted = options?.find(({ backend }) => backend === preferred);
  if (wanted?.ready) return wanted;
  return options?.find(({ ready }) => ready) ?? wanted ?? options?.[0] ?? null;
}
