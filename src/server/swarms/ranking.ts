import type { SwarmHypothesis } from '../../common/swarms';

export const STARTING_ELO = 1200;
export const MAX_MATCHES_OF_PAIR = 2;
const K = 32;
const SUGGESTED_PAIRS = 5;
/** Pairs grow with the square, and those with the fewest matches are the ones wanted. */
const MAX_CANDIDATES = 60;

/** What the winner takes from the loser. */
export const eloGain = (winner: number, loser: number) => K / (1 + 10 ** ((winner - loser) / 400));

type Ranked = Pick<SwarmHypothesis, 'id' | 'status' | 'elo' | 'matches'>;
type Played = { winnerId: string; loserId: string };

export const byElo = <T extends Ranked>(hypotheses: T[]) => hypotheses.toSorted((a, b) => b.elo - a.elo);

const pairKey = (...ids: string[]) => ids.sort().join();

/** Tells how often two hypotheses have met. */
export function meetingsIn(matches: Played[]): (a: string, b: string) => number {
  const counts = new Map<string, number>();
  const meetings = (a: string, b: string) => counts.get(pairKey(a, b)) ?? 0;
  for (const { winnerId, loserId } of matches) counts.set(pairKey(winnerId, loserId), meetings(winnerId, loserId) + 1);
  return meetings;
}

/** The pairs to play next: fewest matches first, then nearest Elo. */
export function pairsToPlay(hypotheses: Ranked[], matches: Played[]): [string, string][] {
  const meetings = meetingsIn(matches);
  const open = hypotheses
    .filter(({ status }) => status !== 'rejected')
    .sort((a, b) => a.matches - b.matches)
    .slice(0, MAX_CANDIDATES);
  return open
    .flatMap((a, at) => open.slice(at + 1).map((b) => ({ a, b, played: a.matches + b.matches })))
    .filter(({ a, b }) => meetings(a.id, b.id) < MAX_MATCHES_OF_PAIR)
    .sort((x, y) => x.played - y.played || Math.abs(x.a.elo - x.b.elo) - Math.abs(y.a.elo - y.b.elo))
    .slice(0, SUGGESTED_PAIRS)
    .map(({ a, b }) => [a.id, b.id]);
}
