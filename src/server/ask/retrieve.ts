import type { AskSource, AskToolStep } from '../../common/ask';
import { bestPassage, clip } from '../search/passages';
import { type Found, MIN_BEST_SCORE, MIN_SCORE, type Search, type StepResult } from './found';
import { activityStep } from './steps/activity';
import { connectedToolStep } from './steps/connected-tools';
import { issueStep } from './steps/issues';
import { memoryStep } from './steps/memories';
import { needsYouStep } from './steps/needs-you';
import { peopleStep } from './steps/people';
import { sessionStep } from './steps/sessions';

export interface Retrieved {
  /** In the order of their numbers. */
  found: Found[];
  /** The text that was asked about, which is the first of them. */
  pinned?: Found;
  tools: AskToolStep[];
  privateRoomsExcluded: number;
}

const MAX_PASSAGE = 900;

const sameness = ({ title, heading, href, passages }: Found) =>
  heading
    ? `${heading} ${title} ${href}`
    : passages
        .map(({ text }) => text)
        .join(' ')
        .replace(/\s+/g, ' ')
        .trim()
        .toLowerCase();

/** The lists take turns, the one with the most similar first hit first. */
function inTurns(lists: Found[][]): Found[] {
  const counting = lists
    .map((list) => list.filter(({ score }) => score >= MIN_SCORE))
    .filter((list) => list.length > 0);
  if (!counting.flat().some(({ score }) => score >= MIN_BEST_SCORE)) return [];
  return counting
    .sort((a, b) => b[0]!.score - a[0]!.score)
    .flatMap((list) => list.map((found, turn) => ({ found, turn })))
    .sort((a, b) => a.turn - b.turn)
    .map(({ found }) => found);
}

/** Goes through the steps, and keeps a row for each. */
export async function retrieve(search: Search, pinned?: Found): Promise<Retrieved> {
  const tools: AskToolStep[] = [];
  let privateRoomsExcluded = 0;

  async function step(name: string, look: (search: Search) => StepResult | Promise<StepResult>): Promise<Found[]> {
    const began = performance.now();
    const { found, status = 'ok', detail = '', withheld = 0 } = await look(search);
    search.signal.throwIfAborted();
    tools.push({ name, status, detail, count: found.length, ms: Math.round(performance.now() - began) });
    privateRoomsExcluded += withheld;
    return found;
  }

  const searchTexts = async () => [
    await step('search_memory', memoryStep),
    await step('search_sessions', sessionStep),
    await step('search_issues', issueStep),
  ];
  let texts = await searchTexts();
  const { words, background = [], isFragment } = search.intent;
  if (isFragment && background.length > 0 && inTurns(texts).length === 0) {
    search = { ...search, intent: { ...search.intent, words: [...words, ...background], background: [] } };
    [tools.length, privateRoomsExcluded] = [0, 0];
    texts = await searchTexts();
  }
  const activity = await step('recent_activity', () => activityStep(search, texts.flat()));
  const people = await step('people', () => peopleStep(search, [...activity, ...texts.flat()]));
  const waiting = await step('needs_you', needsYouStep);
  const outside = await step('connected_tools', connectedToolStep);

  const seen = new Set<string>();
  const found = [...(pinned ? [pinned] : []), ...inTurns([waiting, people, activity, ...texts, outside])]
    .filter((each) => !seen.has(sameness(each)) && seen.add(sameness(each)))
    .slice(0, search.reach.options.maxSources);
  return { found, pinned, tools, privateRoomsExcluded };
}

function snippetOf({ passages, weights }: Found): string {
  const cut = (text: string) => (weights ? bestPassage(weights, text, MAX_PASSAGE) : text);
  return passages.map(({ text, who }) => (passages.length > 1 && who ? `${who}: ${cut(text)}` : cut(text))).join('\n');
}

const MAX_TITLE = 200;

export const sourcesOf = ({ found }: Retrieved): AskSource[] =>
  found.map((each, index) => {
    const { kind, id, title, subtitle, href, at, score } = each;
    const snippet = snippetOf(each);
    return { n: index + 1, kind, id, title: clip(title, MAX_TITLE), subtitle, snippet, href, at, score, used: false };
  });
