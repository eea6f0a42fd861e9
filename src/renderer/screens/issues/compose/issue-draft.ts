/** The rules of a new issue. */
import { MAX_ISSUE_ATTACHMENTS } from '../../../../common/issues';
import type { AgentBackendOption, Machine } from '../../../../common/workspaces';
import type { AwayHere } from '../../../state/worker-status';
import type { AgentBackendChoice } from '../../../widgets/machines/agent-backend-picker';
import { cloudBackendName, pickReadyBackend } from '../../../widgets/machines/agent-backends';
import { machineHasBackend, outdatedTool } from '../../../widgets/machines/machines';

export type PickupMode = 'todo' | 'draft' | 'now';

export const fileKey = ({ name, size, lastModified }: File): string => `${name}:${size}:${lastModified}`;

/** Each file once, and no more than an issue takes. */
export function withFiles(attached: readonly File[], picked: readonly File[]): File[] {
  const byKey = new Map<string, File>();
  for (const file of [...attached, ...picked]) if (!byKey.has(fileKey(file))) byKey.set(fileKey(file), file);
  return [...byKey.values()].slice(0, MAX_ISSUE_ATTACHMENTS);
}

/** The workspace's default, or another agent that is ready where that one isn't. */
export function preselectedAgent(
  options: readonly AgentBackendOption[],
  preferred: AgentBackendChoice,
): AgentBackendChoice | null {
  const option = pickReadyBackend(options, preferred.backend);
  if (!option) return null;
  return option.backend === preferred.backend ? preferred : { backend: option.backend, modelId: option.defaultModel };
}

/** Why the chosen machine can't take the issue, else "". `away` is what this computer knows of its own. */
export function machineProblem(
  machineId: string,
  machines: readonly Machine[] | null,
  backend?: string,
  away?: AwayHere,
): string {
  if (!machines) return '';
  const machine = machines.find(({ id }) => id === machineId);
  if (!machine) return "That machine isn't available anymore — pick another place to run";
  if (away === 'paused') return 'Local agents are paused on this computer';
  if (!machine.online && !away) return `${machine.name} is offline — save as a draft or pick another place to run`;
  if (!backend) return '';
  // An issue's commands are checked, so that nothing is pushed past its pull request.
  const outdated = outdatedTool(machine, backend);
  if (outdated || machineHasBackend(machine, backend)) return outdated;
  return `${cloudBackendName(backend)} isn't installed on ${machine.name}`;
}
