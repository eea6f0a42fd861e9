import type { AgentFaceConfig, RoomAgent } from '../../../common/rooms';
import type { AgentBackendKind } from '../../../common/worker';
import { type AgentRunStatus, resolveAgentRunStatus } from '../live/agent-status';

/** One entry of the composer's @ menu. */
export interface MentionOption {
  id: string;
  label: string;
  /** "nuvra" is the memory assistant. */
  kind: 'nuvra' | 'agent' | 'person';
  /** A word or two about what they are doing. */
  status?: string;
  face?: AgentFaceConfig;
  backend?: AgentBackendKind;
  avatarUrl?: string | null;
  color?: string;
}

export const ARDIX_OPTION: MentionOption = { id: 'ardix', label: 'Ardix', kind: 'nuvra', status: 'Team brain' };

export const agentMentionOption = (agent: RoomAgent, statusByAgent: Record<string, AgentRunStatus>): MentionOption => ({
  id: agent.id,
  label: agent.label,
  kind: 'agent',
  backend: agent.backend,
  face: agent.face,
  status: resolveAgentRunStatus(agent, statusByAgent) === 'running' ? 'Working…' : undefined,
});

export interface MentionTarget {
  id: string;
  label: string;
}

/** Rich text is sent as Markdown, where a backslash may stand before any sign of a name. */
const labelPattern = (label: string) => label.replace(/[!-/:-@[-`{-~]/g, '\\\\?\\$&');

/** Fenced and inline code, quotes, links and web addresses: an at sign in them addresses nobody. */
const LITERAL =
  /^[ \t>]*(`{3,}|~{3,})[^`\n]*$[\s\S]*?(?:^[ \t>]*\1|(?![\s\S]))|^[ \t]*>.*|(?<![\\`])(`+)(?!`)(?:.|\n(?!\n))+?(?<!`)\2(?!`)|(?<!\\)\[[^[\]\n]*\]\([^()\s]*\)|https?:\/\/\S+/gm;

/** Finds "@Label" where it stands for itself: not in an address, not as the beginning of a longer name. */
const mentionPattern = (label: string) => new RegExp(`(^|[^\\w@])@${labelPattern(label.trim())}(?![\\w-])`, 'gi');

/** Longer labels are looked for first, since they may begin with a shorter one. */
const byLongestLabel = <T extends { label: string }>(targets: readonly T[]): T[] =>
  targets.filter(({ label }) => label.trim()).sort((a, b) => b.label.length - a.label.length);

interface Hit<T> {
  start: number;
  end: number;
  target: T;
}

/** Every mention in the text, in the order in which they stand there. */
function mentionsIn<T extends MentionTarget>(text: string, targets: readonly T[]): Hit<T>[] {
  const sorted = byLongestLabel(targets);
  if (sorted.length === 0) return [];
  // A composer looks at each key, and much may have been pasted: only what leads up to the last name is read closely.
  const names = new RegExp(`@(?:${sorted.map(({ label }) => labelPattern(label.trim())).join('|')})`, 'gi');
  const last = [...text.matchAll(names)].at(-1);
  if (!last) return [];
  const end = last.index + last[0].length;
  let rest = '';
  for (const { 0: literal, index } of text.matchAll(LITERAL)) {
    if (index > end) break;
    rest += text.slice(rest.length, index) + ' '.repeat(literal.length);
  }
  const lineEnd = text.indexOf('\n', end);
  rest += text.slice(rest.length, lineEnd < 0 ? text.length : lineEnd);
  const hits: Hit<T>[] = [];
  for (const target of sorted) {
    // Blanked where found, so that no shorter label is found inside.
    rest = rest.replace(mentionPattern(target.label), (match: string, before: string, at: number) => {
      hits.push({ start: at + before.length, end: at + match.length, target });
      return before.padEnd(match.length);
    });
  }
  return hits.sort((a, b) => a.start - b.start);
}

/** Who is mentioned, each once, in the order in which they come first. */
export const findMentions = <T extends MentionTarget>(text: string, targets: readonly T[]): T[] => [
  ...new Set(mentionsIn(text, targets).map(({ target }) => target)),
];

/**
 * The agents that a text addresses, and the text as it reads to them: without its leading mentions and at signs. The
 * longer name of one of the `others` is no mention of the agent whose label it begins with.
 */
export function parseAgentMentions(
  text: string,
  agents: readonly MentionTarget[],
  others: readonly MentionTarget[] = [],
): { agentIds: string[]; text: string } {
  const hits = mentionsIn(text, [...agents, ...others]).filter(({ target }) => agents.includes(target));
  let said = '';
  let from = 0;
  for (const { start, end, target } of hits) {
    said += text.slice(from, start);
    from = end;
    if (said.trim()) said += target.label.trim();
    else {
      said = '';
      from += /^[\s,:;]*/.exec(text.slice(end))![0].length;
    }
  }
  return { agentIds: [...new Set(hits.map(({ target }) => target.id))], text: (said + text.slice(from)).trim() };
}

export type MentionSegment<T extends MentionTarget> =
  { kind: 'text'; text: string } | { kind: 'mention'; text: string; target: T };

/** The text cut at its mentions. */
export function segmentMentions<T extends MentionTarget>(text: string, targets: readonly T[]): MentionSegment<T>[] {
  const hits = mentionsIn(text, targets);
  if (hits.length === 0) return [{ kind: 'text', text }];
  const segments: MentionSegment<T>[] = [];
  let from = 0;
  const addText = (to: number) => {
    if (to > from) segments.push({ kind: 'text', text: text.slice(from, to) });
  };
  for (const { start, end, target } of hits) {
    addText(start);
    segments.push({ kind: 'mention', text: text.slice(start, end), target });
    from = end;
  }
  addText(text.length);
  return segments;
}

/** Labels that begin with the query, then those that hold it elsewhere; words with a blank must begin the label. */
function matchMentionAgents<T extends { label: string }>(options: readonly T[], query: string): T[] {
  const wanted = query.toLowerCase();
  const begins = options.filter(({ label }) => label.toLowerCase().startsWith(wanted));
  if (wanted.includes(' ')) return begins;
  const holds = ({ label }: T) => label.toLowerCase().includes(wanted) && !label.toLowerCase().startsWith(wanted);
  return [...begins, ...options.filter(holds)];
}

const MAX_OFFERED = 12;

/** What the @ menu offers: Ardix, then agents, then people. */
export const offeredMentions = (options: readonly MentionOption[], query: string): MentionOption[] =>
  (['nuvra', 'agent', 'person'] as const)
    .flatMap((kind) =>
      matchMentionAgents(
        options.filter((option) => option.kind === kind),
        query,
      ),
    )
    .slice(0, MAX_OFFERED);
