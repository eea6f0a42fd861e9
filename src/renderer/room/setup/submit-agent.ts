import { AGENT_TOOLS, isCliBackend, type KeyProvider } from '../../../common/agent-tools';
import type { NewRoomAgent } from '../../../common/api/room-agents';
import { parseGithubHttpsRepo } from '../../../common/github-repo';
import { isPersonalWorkspace, type Machine } from '../../../common/workspaces';
import { prepareMachineRepo } from '../../api/machines';
import { addRoomAgent, validateAgentScope } from '../../api/rooms';
import { trackAgentAdded } from '../../lib/analytics';
import { settingsHref } from '../../navigation/settings-href';
import { cloudBackendName } from '../../widgets/machines/agent-backends';
import { machineUsable, rememberMachine } from '../../widgets/machines/machine-choice';
import { machineHasBackend, outdatedTool } from '../../widgets/machines/machines';
import { AGENT_LABEL_MAX } from '../side-panel/agent-label';
import { type AgentForm, folderOf, KEY_MAKERS } from './agent-form';
import type { KeyStatus } from './key-status';

export interface AgentPlace {
  roomId: string;
  orgId?: string;
  /** The computers that the room's agents may run on. */
  machines: readonly Machine[];
  keys: KeyStatus;
}

/** Why an agent can't be added as things stand, and the page where that can be changed. */
export interface Refusal {
  text: string;
  wayOut?: { label: string; href: string };
}

const refuse = (text: string, wayOut?: Refusal['wayOut']): Refusal => ({ text, wayOut });

/** The server would say so only once the repository has been cloned. */
const nameRefusal = ({ label }: AgentForm): Refusal | null =>
  label.trim().replace(/\s+/g, ' ').length > AGENT_LABEL_MAX
    ? refuse(`The name can have at most ${AGENT_LABEL_MAX} characters.`)
    : null;

export function isMachineReady({ machineId, backend }: AgentForm, machines: readonly Machine[]): boolean {
  return machines.some((machine) => machine.id === machineId && machineUsable(machine, backend));
}

/** What is wrong with where the agent is to work. */
function placeRefusal(form: AgentForm, { machines }: Pick<AgentPlace, 'machines'>): Refusal | null {
  const { backend, runtime, workspace } = form;
  const isLocal = runtime === 'local';
  if (isLocal && !isMachineReady(form, machines)) {
    const online = machines.filter((machine) => machine.online);
    const canRun = online.some((machine) => machineHasBackend(machine, backend));
    const outdated = !canRun && online.map((machine) => outdatedTool(machine, backend)).find(Boolean);
    const unpicked = online.length > 0 && `Pick an online machine that has ${cloudBackendName(backend)} installed`;
    return refuse(
      outdated || unpicked || 'No machine is online — open the Nuvra desktop app or run `nuvra start` on a computer',
      { label: 'Machines', href: '/machines' },
    );
  }
  if (workspace === 'github') {
    if (!parseGithubHttpsRepo(form.repoUrl)) {
      return refuse('Pick a GitHub repository from the list, or paste an https://github.com/owner/repo URL');
    }
    return isLocal && folderOf(form) ? refuse('Choose a GitHub repo or a folder — not both') : null;
  }
  if (workspace === 'folder') return folderOf(form) ? null : refuse('Pick the folder this agent should work in');
  if (isLocal) return refuse('Pick a GitHub repo to clone, or a folder already on the machine');
  return isCliBackend(backend)
    ? refuse(`Cloud ${cloudBackendName(backend)} needs a GitHub repo. Use Cursor for a no-repo agent.`)
    : null;
}

/** What is wrong with the agent's name, or else with its place. */
export const formRefusal = (form: AgentForm, place: Pick<AgentPlace, 'machines'>): Refusal | null =>
  nameRefusal(form) ?? placeRefusal(form, place);

const typedKey = (form: AgentForm, maker: KeyProvider): string => form[KEY_MAKERS[maker].field].trim();

/** What is missing for the agent's tool to sign in. */
export function signInRefusal(form: AgentForm, { orgId, keys }: Pick<AgentPlace, 'orgId' | 'keys'>): Refusal | null {
  const { backend, authMode } = form;
  const isCloud = form.runtime === 'cloud';
  const inTeam = !isPersonalWorkspace(orgId);
  const wayOut = { label: 'Keys', href: settingsHref(orgId, 'keys') };
  if (isCloud && !keys.hostsAgents) {
    return refuse('This server runs no cloud agents. Whoever runs it can allow them with NUVRA_HOST_AGENTS=1');
  }
  const { keys: makers, hasFreeModels } = AGENT_TOOLS[backend];
  if (isCloud && authMode === 'byok' && isCliBackend(backend) && !hasFreeModels) {
    const hasKey = makers.some((maker) => {
      const { saved, shared, plan } = keys[maker];
      return typedKey(form, maker) || saved || shared || plan;
    });
    const { name } = KEY_MAKERS[makers[0]];
    if (!hasKey) {
      return inTeam
        ? refuse(`Set a shared ${name} key in Team settings, or paste your key`, wayOut)
        : refuse(`Paste your ${name} API key for ${cloudBackendName(backend)}`);
    }
  }
  if (backend !== 'cursor') return null;
  if (authMode === 'byok' && !form.apiKey.trim() && !keys.cursor.saved) {
    return refuse('Paste your Cursor API key (or reuse the one saved from a previous session)');
  }
  if (isCloud && authMode === 'server' && !keys.cursor.shared) {
    return inTeam
      ? refuse('The team Cursor key is not configured — set it in Team settings or use BYOK', wayOut)
      : refuse('The server Cursor key is not configured — use BYOK');
  }
  return null;
}

async function scopeRefusal(form: AgentForm, roomId: string): Promise<Refusal | null> {
  const scopePath = form.scopePath.trim();
  if (form.runtime !== 'local' || !scopePath) return null;
  const answer = await validateAgentScope(roomId, scopePath);
  return answer.ok ? null : refuse(answer.error);
}

/** The request that adds the agent. `folder` is where it works on its machine. */
export function agentRequest(form: AgentForm, folder: string): NewRoomAgent {
  const { backend, runtime } = form;
  const isLocal = runtime === 'local';
  const repoUrl = (form.workspace === 'github' && parseGithubHttpsRepo(form.repoUrl)) || undefined;
  const makers: readonly KeyProvider[] = AGENT_TOOLS[backend].keys;
  return {
    label: form.label.trim() || 'Agent',
    face: form.face,
    backend,
    runtime,
    authMode: form.authMode,
    modelId: 'auto',
    planMode: form.planMode,
    seedContext: form.seedContext,
    ...(isLocal
      ? {
          machineId: form.machineId ?? undefined,
          repoPath: folder,
          scopePath: form.scopePath.trim() || undefined,
        }
      : {
          ...(repoUrl && { repoUrl, startingRef: startingRef(form), autoCreatePR: form.autoCreatePR }),
          hasRepo: backend === 'cursor' ? form.workspace !== 'none' : undefined,
        }),
    ...Object.fromEntries(makers.map((maker) => [KEY_MAKERS[maker].field, typedKey(form, maker) || undefined])),
  };
}

const startingRef = (form: AgentForm) => form.startingRef.trim() || 'main';

/**
 * Adds the agent and answers its id, or why it can't be added; rejects when a call fails. Preparing a repository can
 * take minutes, in which the person may give up: then nothing is added, and the answer is null.
 */
export async function submitAgent(
  form: AgentForm,
  place: AgentPlace,
  isWanted: () => boolean,
): Promise<{ agentId: string } | { refusal: Refusal } | null> {
  const refusal = formRefusal(form, place) ?? (await scopeRefusal(form, place.roomId)) ?? signInRefusal(form, place);
  if (refusal) return { refusal };

  const { machineId } = form;
  const isLocal = form.runtime === 'local';
  let folder = form.workspace === 'folder' ? folderOf(form) : '';
  if (isLocal && machineId && form.workspace === 'github') {
    const repoUrl = parseGithubHttpsRepo(form.repoUrl)!;
    folder = await prepareMachineRepo(machineId, { repoUrl, startingRef: startingRef(form), orgId: place.orgId });
  }
  if (!isWanted()) return null;
  const { id } = await addRoomAgent(place.roomId, agentRequest(form, folder));
  const { backend, runtime, authMode, workspace } = form;
  trackAgentAdded({ roomId: place.roomId, agentId: id, backend, runtime, authMode, workspace, orgId: place.orgId });
  if (isLocal && machineId) rememberMachine(machineId);
  return { agentId: id };
}
