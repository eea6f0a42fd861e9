/*
 * Picks the automatically saved memories, groups them by age for the feed, and finds the link back
 * to where a memory came from.
 */
import { DAY_MS } from '../../../../common/durations';
import { AUTO_SOURCES, type MemoryItem, type MemorySource } from '../../../../common/memory';
import { isWebAddress, placeLink } from '../../../widgets/memory/memory-labels';

export const SOURCE_LABEL: Partial<Record<MemorySource, string>> = {
  auto_run: 'From a room run',
  issue_outcome: 'From an issue',
  swarm_summary: 'From a swarm',
  agent_proposed: 'Saved by an agent',
  connector: 'From a connector',
  chat_ingest: 'From chat',
};

const bucketOf = (age: number) => (age < DAY_MS ? 'Today' : age < 7 * DAY_MS ? 'This week' : 'Earlier');

/** What was learned automatically, newest first, by its age. */
export function learnedBuckets(active: MemoryItem[], now: number): { label: string; memories: MemoryItem[] }[] {
  // The filter makes a new array, so the sort leaves the caller's list as it was.
  const learned = active
    .filter(({ source }) => AUTO_SOURCES.includes(source))
    .sort((a, b) => b.createdAt - a.createdAt);
  // The labels must match those of bucketOf to the letter, or their memories would vanish.
  // Filtering keeps the newest-first order.
  return ['Today', 'This week', 'Earlier']
    .map((label) => ({ label, memories: learned.filter(({ createdAt }) => bucketOf(now - createdAt) === label) }))
    .filter(({ memories }) => memories.length > 0);
}

/** The way to where a memory came from. */
export function sourceLink({ evidenceRefs = [] }: MemoryItem): { href: string; label: string } | null {
  // Places in the app come first; a web address is tried after all references have failed as
  // places.
  for (const reference of evidenceRefs) {
    const place = placeLink(reference);
    if (place) return place;
  }
  const href = evidenceRefs.find(isWebAddress);
  return href ? { href, label: 'Open PR' } : null;
}
