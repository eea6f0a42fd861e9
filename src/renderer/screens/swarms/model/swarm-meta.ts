/** How a swarm's statuses, roles and phases are named and coloured. */
import type { Swarm, SwarmPost, SwarmStatus } from '../../../../common/swarms';
import type { BadgeTone } from '../../../kit/badge';

export const TONE_TEXT: Record<BadgeTone, string> = {
  neutral: 'text-muted',
  accent: 'text-accent-text',
  success: 'text-success-text',
  warning: 'text-warning-text',
  danger: 'text-danger-text',
  violet: 'text-violet',
  orange: 'text-orange',
};

/**
 * `live` stands on planning, researching and building and is left out elsewhere, so a missing flag
 * reads as not at work.
 */
export const STATUS_META: Record<SwarmStatus, { label: string; tone: BadgeTone; live?: true }> = {
  draft: { label: 'Draft', tone: 'neutral' },
  planning: { label: 'Planning', tone: 'accent', live: true },
  researching: { label: 'Researching', tone: 'accent', live: true },
  awaiting_approval: { label: 'Needs approval', tone: 'warning' },
  building: { label: 'Building', tone: 'violet', live: true },
  paused: { label: 'Paused', tone: 'warning' },
  stopped: { label: 'Stopped', tone: 'neutral' },
  done: { label: 'Done', tone: 'success' },
  failed: { label: 'Failed', tone: 'danger' },
};

export type AuthorRole = SwarmPost['authorRole'];

/** `text` stands in for the tone's own colour of words. */
export const ROLE_META: Record<AuthorRole, { label: string; tone: BadgeTone; text?: string }> = {
  orchestrator: { label: 'Orchestrator', tone: 'warning' },
  researcher: { label: 'Researcher', tone: 'accent' },
  critic: { label: 'Critic', tone: 'danger' },
  ranker: { label: 'Ranker', tone: 'violet' },
  synthesizer: { label: 'Synthesizer', tone: 'success' },
  verifier: { label: 'Verifier', tone: 'success', text: 'text-lime' },
  engineer: { label: 'Engineer', tone: 'orange' },
  integrator: { label: 'Integrator', tone: 'warning' },
  human: { label: 'Human', tone: 'neutral', text: 'text-ink' },
  system: { label: 'Nuvra', tone: 'neutral' },
};

/** A newer server may know more roles. */
export const roleMeta = (role: AuthorRole) => ROLE_META[role] ?? ROLE_META.system;

/**
 * phaseIndex returns positions in this list, so a step that is added, moved or removed here needs
 * new numbers there. Steps with `needsRepo` are hidden for a swarm without a repository.
 */
const PHASE_STEPS = [
  { key: 'plan', label: 'Plan' },
  { key: 'research', label: 'Research' },
  { key: 'approval', label: 'Approval', needsRepo: true },
  { key: 'build', label: 'Build', needsRepo: true },
  { key: 'done', label: 'Done' },
];

type Phased = Pick<Swarm, 'status' | 'phase' | 'repoUrl'>;

/**
 * Gives the position in the full list, before steps are hidden. The order of the checks matters: a
 * swarm that failed or paused in phase `build` stays at 3, while one that did so earlier falls
 * through to 1, Research.
 */
function phaseIndex({ status, phase }: Phased): number {
  if (status === 'done') return 4;
  if (phase === 'build') return 3;
  if (status === 'awaiting_approval') return 2;
  return status === 'planning' || status === 'draft' ? 0 : 1;
}

export function phaseSteps(swarm: Phased): { label: string; state: 'finished' | 'current' | 'later' }[] {
  const current = phaseIndex(swarm);
  // An empty array drops a step, and the index still counts the hidden ones. In phase `build`
  // without a repository, 3 points at the dropped Build, so no step is current: ✓Plan ✓Research
  // Done.
  return PHASE_STEPS.flatMap(({ label, needsRepo }, index) => {
    if (needsRepo && !swarm.repoUrl) return [];
    // Done is at 4, which isn't below a current of 4, so the status has to tick it.
    if (index < current || swarm.status === 'done') return { label, state: 'finished' };
    return { label, state: index === current ? 'current' : 'later' };
  });
}
