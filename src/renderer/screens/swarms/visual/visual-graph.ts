/** Where a swarm's agents and tasks stand in the scene, and what joins them. */
import { SWARM_ROLES, type SwarmAgent, type SwarmRole, type SwarmTask } from '../../../../common/swarms';
import { type Vec3, ZERO_VEC } from './space';

type VisualStatus = 'working' | 'dead' | 'error' | 'idle';

export interface VisualAgentNode extends Pick<SwarmAgent, 'id' | 'role' | 'label' | 'spawnedBy' | 'currentTaskId'> {
  visualStatus: VisualStatus;
  taskTitle: string | null;
  position: Vec3;
  scale: number;
}

export interface VisualWorkNode extends Pick<SwarmTask, 'id' | 'title' | 'status' | 'ownerAgentId'> {
  position: Vec3;
}

export interface VisualEdge {
  id: string;
  type: 'spawn' | 'work';
  from: string;
  /** An agent for a spawn, a task for work. */
  to: string;
}

export interface VisualFloor {
  role: SwarmRole;
  label: string;
  center: Vec3;
  width: number;
  depth: number;
}

export interface SwarmVisualGraph {
  agents: VisualAgentNode[];
  work: VisualWorkNode[];
  edges: VisualEdge[];
  floors: VisualFloor[];
}

/** A staircase from the orchestrator at the back down to the builders. A role's agents are centred on `xBias`. */
const ROLE_FLOORS: Record<SwarmRole, { y: number; z: number; xBias: number; label: string }> = {
  orchestrator: { y: 5.2, z: -3.1, xBias: 0, label: 'Orchestrator' },
  researcher: { y: 3.35, z: -0.7, xBias: -3.6, label: 'Research' },
  critic: { y: 2.15, z: 0.55, xBias: 0.15, label: 'Critique' },
  ranker: { y: 1.35, z: 0.15, xBias: 3.35, label: 'Rank' },
  synthesizer: { y: 0.35, z: 2.05, xBias: -1.35, label: 'Synthesize' },
  verifier: { y: -0.25, z: 2.25, xBias: 2.15, label: 'Verify' },
  engineer: { y: -1.45, z: 1.35, xBias: 5.15, label: 'Build' },
  integrator: { y: -1.45, z: 2.45, xBias: 6.45, label: 'Integrate' },
};

const WORK_BOARD = { x: 0, y: -2.35, z: 4.35 };
export const WORK_SLOT = { width: 1.85, depth: 1.15 };

const AGENT_SPACING = 1.55;
const ZIGZAG_DEPTH = 0.32;
const MAX_CHIPS = 12;
const MAX_CHIP_COLUMNS = 4;

const VISUAL_STATUSES: Record<string, VisualStatus> = { running: 'working', retired: 'dead', error: 'error' };
const visualStatusFor = (status: string): VisualStatus => VISUAL_STATUSES[status] ?? 'idle';

const byCreation = (a: SwarmAgent, b: SwarmAgent) => a.createdAt - b.createdAt || a.id.localeCompare(b.id);

function agentVisibleInGraph(agent: SwarmAgent, asOf: number | null, includeRetired: boolean): boolean {
  if (asOf !== null && agent.createdAt > asOf) return false;
  return agent.role === 'orchestrator' || agent.status !== 'retired' || includeRetired;
}

/** The agents that a replay introduces, in the order in which they joined. */
export const replayCast = (agents: SwarmAgent[], includeRetired: boolean): SwarmAgent[] =>
  agents.filter((agent) => agentVisibleInGraph(agent, null, includeRetired)).sort(byCreation);

/** The offset of place `index` in a row of `count` places that is centred on 0. */
const centred = (index: number, count: number, spacing: number) => (index - (count - 1) / 2) * spacing;

function layoutAgents(agents: SwarmAgent[]): Map<string, Vec3> {
  const positions = new Map<string, Vec3>();
  for (const role of SWARM_ROLES) {
    const { y, z, xBias } = ROLE_FLOORS[role];
    const members = agents.filter((agent) => agent.role === role).sort(byCreation);
    for (const [index, { id }] of members.entries()) {
      positions.set(id, [xBias + centred(index, members.length, AGENT_SPACING), y, z + (index % 2) * ZIGZAG_DEPTH]);
    }
  }
  return positions;
}

function span(values: number[]): { middle: number; size: number } {
  const [min, max] = [Math.min(...values), Math.max(...values)];
  return { middle: (min + max) / 2, size: max - min };
}

function floorsFor(nodes: VisualAgentNode[]): VisualFloor[] {
  return SWARM_ROLES.flatMap((role): VisualFloor[] => {
    const positions = nodes.filter((node) => node.role === role).map(({ position }) => position);
    if (positions.length === 0) return [];
    const x = span(positions.map((position) => position[0]));
    const z = span(positions.map((position) => position[2]));
    const margin = role === 'orchestrator' ? { x: 1.6, z: 1.3 } : { x: 1.25, z: 1.05 };
    const { y, label } = ROLE_FLOORS[role];
    return [
      {
        role,
        label,
        center: [x.middle, y - 0.02, z.middle],
        width: x.size + 2 * margin.x,
        depth: z.size + 2 * margin.z,
      },
    ];
  });
}

export function workGrid(count: number): { columns: number; rows: number } {
  const columns = Math.min(MAX_CHIP_COLUMNS, Math.max(1, count));
  return { columns, rows: Math.ceil(count / columns) };
}

export function workPositions(count: number): Vec3[] {
  const { columns, rows } = workGrid(count);
  return Array.from({ length: count }, (_, slot) => [
    WORK_BOARD.x + centred(slot % columns, columns, WORK_SLOT.width),
    WORK_BOARD.y,
    WORK_BOARD.z + centred(Math.floor(slot / columns), rows, WORK_SLOT.depth),
  ]);
}

function agentNode(agent: SwarmAgent, tasks: SwarmTask[], position: Vec3): VisualAgentNode {
  const { id, role, label, spawnedBy, currentTaskId } = agent;
  const task =
    tasks.find((task) => task.id === currentTaskId) ??
    tasks.find((task) => task.ownerAgentId === id && task.status !== 'cancelled');
  return {
    id,
    role,
    label,
    spawnedBy,
    currentTaskId,
    visualStatus: visualStatusFor(agent.status),
    taskTitle: task?.title ?? null,
    position,
    scale: role === 'orchestrator' ? 1.45 : 1,
  };
}

/** The tasks of these agents that fit on the board: claimed ones, then current ones, then the latest. */
function workNodes(nodes: VisualAgentNode[], tasks: SwarmTask[]): VisualWorkNode[] {
  const isCurrent = (task: SwarmTask) => nodes.some(({ currentTaskId }) => currentTaskId === task.id);
  const isOwned = (task: SwarmTask) => nodes.some(({ id }) => id === task.ownerAgentId);
  const ranked = tasks
    .filter((task) => task.status !== 'cancelled' && (isOwned(task) || isCurrent(task)))
    .map((task) => ({ task, rank: task.status === 'claimed' ? 0 : isCurrent(task) ? 1 : 2 }))
    .sort((a, b) => a.rank - b.rank || b.task.updatedAt - a.task.updatedAt)
    .slice(0, MAX_CHIPS);
  const slots = workPositions(ranked.length);
  return ranked.map(({ task: { id, title, status, ownerAgentId } }, slot) => ({
    id,
    title,
    status,
    ownerAgentId,
    position: slots[slot]!,
  }));
}

function edgesOf(nodes: VisualAgentNode[], work: VisualWorkNode[]): VisualEdge[] {
  const edges = new Map<string, VisualEdge>();
  const visible = new Set(nodes.map(({ id }) => id));
  const join = (type: VisualEdge['type'], from: string | null | undefined, to: string) => {
    const id = `${type}:${from}:${to}`;
    if (from && visible.has(from)) edges.set(id, { id, type, from, to });
  };
  const orchestrator = nodes.find(({ role }) => role === 'orchestrator');
  for (const { id, role, spawnedBy } of nodes) {
    if (role !== 'orchestrator') join('spawn', spawnedBy && visible.has(spawnedBy) ? spawnedBy : orchestrator?.id, id);
  }
  for (const { id, currentTaskId } of nodes) {
    const chip = work.find((chip) => chip.id === currentTaskId);
    if (chip) join('work', id, chip.id);
  }
  for (const { id, status, ownerAgentId } of work) {
    if (status === 'claimed' || status === 'done') join('work', ownerAgentId, id);
  }
  return [...edges.values()];
}

interface GraphInput {
  agents: SwarmAgent[];
  tasks: SwarmTask[];
  includeRetired: boolean;
  /** The time of a replay; null is now. */
  asOf: number | null;
}

export function buildSwarmVisualGraph({ agents, tasks, includeRetired, asOf }: GraphInput): SwarmVisualGraph {
  const cast = replayCast(agents, includeRetired);
  // Of the whole cast, so that nobody moves while a replay adds the others.
  const positions = layoutAgents(cast);
  const nodes = cast
    .filter((agent) => agentVisibleInGraph(agent, asOf, includeRetired))
    .map((agent) => agentNode(agent, tasks, positions.get(agent.id) ?? ZERO_VEC));
  const work = workNodes(nodes, tasks);
  return { agents: nodes, work, edges: edgesOf(nodes, work), floors: floorsFor(nodes) };
}
