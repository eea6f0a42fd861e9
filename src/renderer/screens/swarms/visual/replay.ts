/** The replay of how a swarm's team grew, as a function of the time. */
import type { SwarmAgent } from '../../../../common/swarms';
import { smootherstep } from './space';

const TRAVEL_MS = 2100;
const TRAVEL_SAME_ROLE_MS = 1100;
const SPAWN_MS = 1900;
const DWELL_MS = 1000;
const OVERVIEW_MS = 2600;
/** A camera flight outside a replay. */
export const FLIGHT_MS = 820;

export type CastMember = Pick<SwarmAgent, 'id' | 'role' | 'createdAt'>;

export interface ReplayState {
  playing: boolean;
  /** The time that is shown; null is now. */
  asOf: number | null;
  /** The index of the member that the replay is on. */
  beat: number;
  /** The agent that is being introduced, and how far it has grown in. */
  revealingId: string | null;
  reveal: number;
  focusAgentId: string | null;
  flightMs: number;
}

const WHOLE = { revealingId: null, reveal: 1, focusAgentId: null };

export const AT_REST: ReplayState = { ...WHOLE, playing: false, asOf: null, beat: 0, flightMs: TRAVEL_MS };

export interface ReplayStep {
  change: Partial<ReplayState>;
  /** Present where the step selects an agent, or none. */
  select?: string | null;
}

interface Phase {
  ms: number;
  start?: ReplayStep;
  isSpawn?: boolean;
}

function* phasesFrom(cast: CastMember[], first: number): Generator<Phase, never> {
  for (let from = first; ; from = 0) {
    for (let beat = from; beat < cast.length; beat++) {
      const { id, role, createdAt } = cast[beat]!;
      const flightMs = role === cast[beat - 1]?.role ? TRAVEL_SAME_ROLE_MS : TRAVEL_MS;
      const change = { beat, flightMs, revealingId: id, reveal: 0, asOf: createdAt, focusAgentId: id };
      yield { ms: flightMs, start: { change, select: id } };
      yield { ms: SPAWN_MS, isSpawn: true };
      yield { ms: DWELL_MS, start: { change: { reveal: 1 } } };
    }
    yield { ms: OVERVIEW_MS, start: { change: { ...WHOLE, flightMs: OVERVIEW_MS, asOf: null }, select: null } };
  }
}

/**
 * Plays from the first member that joined after `asOf`, in a loop. Call the answer in each frame with the time since
 * the last one; it tells what changes, which outside a spawn is nothing in most frames.
 */
export function startReplay(cast: CastMember[], asOf: number | null): (frameMs: number) => ReplayStep | undefined {
  const next = asOf === null ? 0 : cast.findIndex(({ createdAt }) => createdAt > asOf);
  const phases = phasesFrom(cast, Math.max(0, next));
  let phase: Phase = { ms: 0 };
  let elapsed = 0;
  return (frameMs) => {
    elapsed += frameMs;
    if (elapsed < phase.ms) return phase.isSpawn ? { change: { reveal: smootherstep(elapsed / phase.ms) } } : undefined;
    phase = phases.next().value;
    elapsed = 0;
    return phase.start;
  };
}

export const scrubberMax = (cast: CastMember[]): number => Math.max(1, cast.length);

/** The agents that are shown, the one that grows in counted by its progress. */
export function scrubberValue({ playing, asOf, beat, reveal }: ReplayState, cast: CastMember[]): number {
  return !playing && asOf === null ? scrubberMax(cast) : Math.min(scrubberMax(cast), beat + reveal);
}

export function scrubbedTo(value: number, cast: CastMember[]): ReplayState {
  const beat = Math.max(0, Math.floor(value));
  return { ...AT_REST, beat, asOf: cast[beat]?.createdAt ?? null };
}
