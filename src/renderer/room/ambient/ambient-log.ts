import { MINUTE_MS } from '../../../common/durations';
import { lookUp } from '../../lib/look-up';

/** Why the memory assistant answered a post by itself, or didn't; the server names the reasons. */
const REASON_LABEL: Record<string, string> = {
  team_fact: 'Answered a team-fact question',
  social: 'Social chat, not a question',
  aimed_at_person: 'Aimed at a person',
  planning: 'Needs a person to decide',
  too_vague: 'Too vague for the team brain',
  below_threshold: 'Not confident enough',
  unparsed: 'Quarn returned no usable answer',
  quarn_error: 'Quarn failed',
  quarn_auth: 'Quarn key rejected',
  unconfigured: 'Quarn is not configured',
  rate_limited: 'Hourly or daily cap reached',
  no_source: 'No sources found',
  error: 'Answer failed',
  room_unavailable: 'Room was not loaded',
  off_record: 'Off-record message',
  addressed: 'Someone was @mentioned',
  vorn: "Ardix's own post",
  trivial: 'Too short to be a question',
  empty: 'No text to judge',
};

export const reasonLabel = (reason: string): string => lookUp(REASON_LABEL, reason) ?? reason.replaceAll('_', ' ');

/** How long ago a decision was made; after a day its date and time. */
export function when(ts: number, now = Date.now()): string {
  const minutes = Math.floor((now - ts) / MINUTE_MS);
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `${hours}h ago` : new Date(ts).toLocaleString();
}
