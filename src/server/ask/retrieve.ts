import { setImmediate as nextTurn } from 'node:timers/promises';
import type { AskSource, AskToolStep } from '../../common/ask';
import { bestPassage, clip } from '../search/passages';
import { wordsOf } from '../search/words';
import type { Asked, Concept } from './asked';
import { LEAST_GUESS } from './certainty';
import { answeringSentences, CHANGED, contests, type Evidence, evidenceIn, takesUp } from './evidence';
import { type Found, MIN_BEST_SCORE, MIN_SCORE, type Passage, type Search, type StepResult } from './found';
import { holds, stemOf } from './held-words';
import { nearness, wordMeanings } from './meaning';
import { withoutCopies } from './near-copies';
import { conceptsOf, wordOfStem } from './read-question';
import { STATES, type State } from './states';
import { connectedToolStep } from './steps/connected-tools';
import { issueStep } from './steps/issues';
import { latestStep } from './steps/latest';
import { memoryStep, writtenDownIn } from './steps/memories';
import { needsYouStep } from './steps/needs-you';
import { peopleStep } from './steps/people';
import { recordStep } from './steps/records';
import { saidStep, sessionStep } from './steps/sessions';
import { otherFormsOf, wordsLike } from './thesaurus';
import { DAY_MS, type Span, timeNamedIn } from './time-span';

export interface Retrieved {
  /** In the order of their numbers. */
  found: Found[];
  /** The text that was asked about, which is the first of them. */
  pinned?: Found;
  /** How well each passage of theirs answers, the best first. */
  evidence: Map<Found, Evidence[]>;
  asked: Asked;
  /** How good a guess it is where nothing is sure, by its words and by what it means. */
  guessOf(found: Found, evidence: Evidence): number;
  /** What the answer says first. */
  note?: string;
  tools: AskToolStep[];
  privateRoomsExcluded: number;
}

const MAX_PASSAGE = 900;

/** The lists take turns, the one with the most similar first hit first. People's own words come before agents'. */
function inTurns(lists: Found[][]): Found[] {
  const counting = lists
    .map((list) => list.filter(({ score }) => score >= MIN_SCORE))
    .filter((list) => list.length > 0);
  if (!counting.flat().some(({ score }) => score >= MIN_BEST_SCORE)) return [];
  return counting
    .sort((a, b) => b[0]!.score - a[0]!.score)
    .flatMap((list) => list.map((found, index) => ({ found, turn: index + (found.isByAgent ? 1 : 0) })))
    .sort((a, b) => a.turn - b.turn)
    .map(({ found }) => found);
}

/** Beyond these, what else is listed stands in one last source. */
function folded(found: Found[], max: number): Found[] {
  if (found.length <= max) return found;
  const isListed = ({ heading, kind }: Found) => heading !== undefined && kind !== 'person';
  const last = found.slice(0, max).findLastIndex(isListed);
  const rest = found.slice(max).filter((each) => isListed(each) && each.heading === found[last]?.heading);
  if (last < 0 || rest.length === 0) return found.slice(0, max);
  const together = [found[last]!, ...rest];
  const titles = together.map(({ title, subtitle }) => `${title} (${subtitle})`);
  const all: Found = {
    ...found[last]!,
    id: null,
    title: `${together.length} more`,
    subtitle: found[last]!.heading!,
    href: together.every(({ kind }) => kind === 'issue') ? '/issues' : null,
    passages: [{ text: titles.join('\n') }],
    together,
    places: [...new Set(together.flatMap(({ places }) => places))],
  };
  return found.slice(0, max).with(last, all);
}

/** How many hits of the wider search are weighed. */
const MAX_WIDE = 20;
/** Of the sources, how many those may take that hold more of the question than the usual ones. */
const OTHERS_SHARE = 0.5;

/** In a large workspace each word that is searched for takes its time. */
const MAX_RELATED = 10;

const relatedIn = (forms: Concept['forms']): string[] =>
  [...forms]
    .filter(([, worth]) => worth < 1)
    .sort(([, a], [, b]) => b - a)
    .slice(0, MAX_RELATED)
    .map(([stem]) => wordOfStem(stem));

/**
 * A search for what people also say for the words that the best hit lacks, and for what these may have been before a slip
 * of the keys. Undefined where there is none.
 */
async function widened(
  search: Search,
  { concepts, carried, read }: Asked,
  best: Found | undefined,
): Promise<Search | undefined> {
  const heavy = concepts.filter(({ isLight }) => !isLight);
  const held = best && read([best.title, ...best.passages.map(({ text }) => text)].join('\n'));
  const missing = (heavy.length > 0 ? heavy : concepts).filter((concept) => !held || holds(concept, held) < 1);
  const others = missing.map(async ({ word, isName, isKnown, forms, near }) => [
    ...(heavy.length > 0 ? [] : [word]),
    ...(isKnown ? [] : await near()),
    ...(isName ? [] : [...otherFormsOf(word), ...wordsLike(word), ...relatedIn(forms)]),
  ]);
  const words = (await Promise.all(others)).flat();
  if (words.length === 0) return undefined;
  // What was asked about before may be meant, but isn't what is asked for.
  words.push(...carried.map(({ word }) => word));
  const options = { ...search.reach.options, maxSources: MAX_WIDE };
  const { background: _, ...intent } = search.intent;
  return { ...search, isWide: true, intent: { ...intent, words }, reach: { ...search.reach, options } };
}

const saidIn = ({ kind, title }: Found, text: string) => `${kind === 'memory' ? title : ''} ${text}`;

/**
 * A memory may be out of date: who says later that "the release moves" names the memory's subject, and not always the
 * question's.
 */
async function laterChanges(
  search: Search,
  asked: Asked,
  candidates: Found[],
  evidence: Map<Found, Evidence[]>,
): Promise<Found[]> {
  const { wanted, unit, asksTotal } = asked;
  if (wanted === 'reason' || !(wanted || asked.asksNow)) return [];
  const [known] = candidates
    .filter((found) => found.kind !== 'issue' && !found.isByAgent)
    .flatMap(
      (found) =>
        evidence
          .get(found)
          ?.slice(0, 1)
          .map((best) => ({ found, best })) ?? [],
    )
    .filter(({ best }) => best.isSure || best.isLikely)
    .sort((a, b) => b.best.worth - a.best.worth);
  if (!known) return [];
  const { found: old, best } = known;
  const title = old.kind === 'memory' ? old.title : '';
  const text = `${title} ${best.passage.text}`;
  const words = [...new Set(wordsOf(text))].slice(0, MAX_ABOUT);
  const subject = wordsOf(title);
  const others = candidates.filter(
    (found) => found !== old && (evidence.get(found)?.[0]?.worth ?? 0) > best.worth - 0.1,
  );
  const isNamed =
    wanted !== undefined && best.isSure && others.length === 0 && subject.length > 0 && subject.length <= MAX_SUBJECT;
  const about: Search = { ...search, isWide: true, intent: { ...search.intent, words } };
  const aboutIt = isNamed
    ? await conceptsOf({ ...about, intent: { ...about.intent, words: subject } }, title)
    : undefined;
  const isAbout = (said: string) =>
    asked.concepts.some((concept) => !concept.isLight && holds(concept, asked.read(said)) >= MIN_ABOUT);
  const isNow = (said: string) =>
    CHANGED.test(said) && asked.concepts.some((concept) => !concept.isLight && holds(concept, asked.read(said)) > 0.9);
  const hits = await Promise.all([sessionStep, memoryStep].map((look) => look(about)));
  const changes: Found[] = [];
  for (const found of hits.flatMap((result) => result.found)) {
    if (found.isByAgent || found.isLearned || found.id === old.id) continue;
    await nextTurn();
    const changesIt = ({ passage: { text: said }, isSure }: Evidence) =>
      (aboutIt !== undefined &&
        isSure &&
        (wanted === 'time' || isAbout(said)) &&
        CHANGED.test(said) &&
        subject.every((word) => asked.read(said).stems.has(stemOf(word)))) ||
      (asked.asksNow && isNow(said)) ||
      (isAbout(said) && takesUp(saidIn(found, said), text));
    const [change] = evidenceIn(aboutIt ? { ...aboutIt, wanted, unit, asksTotal } : asked, found).filter(
      (each) =>
        (each.passage.at ?? 0) > (best.passage.at ?? 0) &&
        !(best.counts && each.counts === false) &&
        (!unit || holds(unit, asked.read(each.passage.text)) >= 0.5) &&
        !each.passage.onlyAsks &&
        !each.passage.isUndone &&
        (changesIt(each) || contests(asked, saidIn(found, each.passage.text), text)),
    );
    if (!change) continue;
    const isContest = !changesIt(change);
    const later = { ...found, score: old.score };
    const coverage = Math.max(change.coverage, best.coverage);
    evidence.set(later, [
      {
        ...change,
        coverage,
        isSure: best.isSure,
        isLikely: true,
        isWhole: change.isWhole || (isContest && best.isWhole),
        isContest,
        worth: best.worth + 0.01,
      },
    ]);
    changes.push(later);
  }
  return changes;
}

const MAX_SUBJECT = 3;
const MIN_ABOUT = 0.3;
/** Of a text that may be out of date, how many words are searched for. */
const MAX_ABOUT = 10;

/** "We lost two bikes last winter" may have been said in spring. */
async function toldLater(search: Search): Promise<Found[]> {
  const { time, isPast, words } = search.intent;
  const span = time && isPast && words.length > 0 ? timeNamedIn(time, search.clock) : undefined;
  if (!span) return [];
  // A day or a month by its name.
  const month = search.asked?.month;
  const named =
    time!
      .toLowerCase()
      .match(/\b(?:\p{L}+day|january|february|march|april|june|july|august|september|october|november|december)\b/gu)
      ?.filter((word) => !/^(?:to|yester)?day$/.test(word)) ?? [];
  const ofAnyTime = { ...search, intent: { ...search.intent, isPast: false } };
  const hits = await Promise.all([memoryStep, sessionStep, issueStep].map((look) => look(ofAnyTime)));
  return hits
    .flatMap(({ found }) => found)
    .map((found) => ({
      ...found,
      passages: found.passages.filter(({ text, at }) => {
        // "I have the phone in May" may have been said in April, and be asked for as "this month".
        if (month && text.includes(month)) return true;
        if (named.length > 0 && named.some((word) => text.toLowerCase().includes(word))) return true;
        const told = at && timeNamedIn(text, { ...search.clock, now: at });
        return told && told.from >= span.from && told.to <= span.to;
      }),
    }))
    .filter(({ passages }) => passages.length > 0);
}

const [MAX_SAID, MAX_TOLD, MAX_WRITTEN] = [3, 5, 8];

/** What the records know of issues and runs, people say of meetings and machines too. */
const TOLD: [State, words: string[], said: RegExp][] = [
  ['cancelled', ['cancelled', 'canceled', 'called'], /\b(?:cancell?ed|called off)\b/i],
  ['failed', ['failed', 'broke', 'broken', 'crashed'], /\b(?:failed|broken?|crashed)\b/i],
];

async function toldOf(search: Search): Promise<Found[]> {
  const { records } = search.intent;
  const [, words, said] = TOLD.find(([state]) => !records?.kinds && records?.states?.[0] === state) ?? [];
  if (!words || !said) return [];
  const about: Search = { ...search, isWide: true, intent: { ...search.intent, words } };
  const hits = await Promise.all([sessionStep, memoryStep].map((look) => look(about)));
  return hits
    .flatMap(({ found }) => found)
    .filter(({ isByAgent, isLearned }) => !isByAgent && !isLearned)
    .map((found) => ({
      ...found,
      score: 1,
      isAsked: true,
      passages: found.passages.filter(({ text, onlyAsks }) => !onlyAsks && said.test(text)),
    }))
    .filter(({ passages }) => passages.length > 0)
    .sort((a, b) => b.at! - a.at!)
    .slice(0, MAX_TOLD);
}

/** How much what a text means counts beside its words, as fitted to the questions of many teams. */
const MEANING = 1.2;
/** Where nothing is sure, how many sources are there for what they mean. */
const MAX_GUESSES = 3;

/** What says all of the question itself needs no other. */
const saysAll = ({ isSure, unsaid }: Evidence) => isSure && unsaid.length === 0;

const spanMs = (span: Span | undefined) => (span ? span.to - span.from : Number.POSITIVE_INFINITY);

const textOf = ({ passages }: Found) =>
  passages
    .map(({ text }) => text)
    .join(' ')
    .replace(/\s+/g, ' ')
    .trim()
    .toLowerCase();

const SEARCHED_BY: Partial<Record<Found['kind'], string>> = {
  memory: 'search_memory',
  room: 'search_sessions',
  issue: 'search_issues',
};

/** Goes through the steps, and keeps a row for each. */
export async function retrieve(given: Search, question: string, pinned?: Found): Promise<Retrieved> {
  const { sort, ...unsorted } = given.intent;
  const ofAll: Search = { ...given, intent: { ...unsorted, words: [] } };
  const written = sort && !pinned && !given.judgedPostId ? await writtenDownIn(ofAll, MAX_WRITTEN, sort) : [];
  // Then it needs nothing else.
  const asking: Search = written.length > 0 ? { ...ofAll, intent: { ...ofAll.intent, time: undefined } } : given;
  const tools: AskToolStep[] = [];
  let privateRoomsExcluded = 0;
  let note: string | undefined;
  let asked = await conceptsOf(asking, question);
  let search: Search = { ...asking, asked };

  async function step(name: string, look: (search: Search) => StepResult | Promise<StepResult>): Promise<Found[]> {
    const began = performance.now();
    // Those that run at once stand in the order in which they began.
    const row: AskToolStep = { name, status: 'ok', detail: '', count: 0, ms: 0 };
    tools.push(row);
    const result = await look(search);
    const { found, status = 'ok', detail = '', withheld = 0 } = result;
    note ??= result.note;
    search.signal.throwIfAborted();
    Object.assign(row, { status, detail, count: found.length, ms: Math.round(performance.now() - began) });
    privateRoomsExcluded += withheld;
    return found;
  }

  const searchTexts = () =>
    Promise.all([
      step('search_memory', memoryStep),
      step('search_sessions', sessionStep),
      step('search_issues', issueStep),
    ]);
  let texts = await searchTexts();
  const { words, background = [], isFragment } = search.intent;
  if (isFragment && background.length > 0 && inTurns(texts).length === 0) {
    search = { ...search, intent: { ...search.intent, words: [...words, ...background], background: [] } };
    asked = await conceptsOf(search, question);
    search = { ...search, asked };
    [tools.length, privateRoomsExcluded] = [0, 0];
    texts = await searchTexts();
  }

  const evidence = new Map<Found, Evidence[]>();
  function weigh(found: Found): Evidence[] {
    if (!evidence.has(found)) evidence.set(found, evidenceIn(asked, found));
    return evidence.get(found)!;
  }
  /** A long text takes its time, so others get their turn before each. */
  async function weighEach(all: Iterable<Found>, isEnough = (_: Evidence[]) => false): Promise<boolean> {
    for (const found of all) {
      if (!evidence.has(found)) await nextTurn();
      if (isEnough(weigh(found))) return true;
    }
    return false;
  }
  const worthOf = (found: Found) => weigh(found)[0]?.worth ?? 0;
  const meanings = await wordMeanings();
  const meant = meanings.isReadable(question)
    ? [meanings.meaningOf(`${search.intent.before ?? ''} ${question}`), meanings.meaningOf(question)]
    : [];
  const guesses = new WeakMap<Evidence, number>();
  function guessOf({ kind, title }: Found, each: Evidence): number {
    const meaningsOf = () => meanings.meaningsOf(kind === 'room' ? '' : title, each.passage.text);
    const guess = guesses.get(each) ?? each.worth + (meant[0] ? MEANING * nearness(meant[0], meaningsOf()) : 0);
    guesses.set(each, guess);
    return guess;
  }
  const bestGuessOf = (found: Found) =>
    Math.max(...weigh(found).map((each) => (each.isOther ? 0 : guessOf(found, each))));
  const candidates = new Map(texts.flat().map((found) => [`${found.kind} ${found.id}`, found]));
  const isUnsure = !(await weighEach(candidates.values(), ([best]) => best?.isSure === true));
  const asksText = asked.concepts.length > 0 && !search.intent.pinned && !search.judgedPostId;
  function add(others: Found[]): void {
    for (const found of others) {
      const key = `${found.kind} ${found.id}`;
      if (candidates.has(key)) continue;
      const its = weigh(found);
      const candidate = { ...found, score: its[0]?.coverage ?? 0 };
      evidence.set(candidate, its);
      candidates.set(key, candidate);
    }
  }
  const isNew = ({ kind, id }: Found) => !candidates.has(`${kind} ${id}`);
  // Where nobody used the question's words, those may be found who said it in others.
  if (isUnsure && asksText) {
    const [best] = [...candidates.values()].sort((a, b) => worthOf(b) - worthOf(a));
    const wide = await widened(search, asked, best);
    const hits = wide ? await Promise.all([memoryStep, sessionStep, issueStep].map((look) => look(wide))) : [];
    const others = [...hits.flatMap((result) => result.found), ...(await toldLater(search))];
    await weighEach(others.filter(isNew));
    add(others);
  }
  const isGuess = asksText && ![...candidates.values()].some((found) => weigh(found).some(saysAll));
  if (isGuess) {
    const near = meant.length > 0 ? await latestStep(search, meanings, meant) : [];
    await weighEach(near.filter(isNew));
    add(near);
    for (const found of candidates.values()) {
      await nextTurn();
      bestGuessOf(found);
    }
  }

  const changes = search.judgedPostId ? [] : await laterChanges(search, asked, [...candidates.values()], evidence);
  const records = await step('recent_activity', recordStep);
  // Who finished nothing may have told what they were at, and more happens than what is finished.
  const { time, people: named, records: listed } = search.intent;
  const asksAll = listed?.asksWork && !listed.states && !listed.kinds;
  // One day holds more than what was finished.
  const isOneDay = asksAll && time && spanMs(timeNamedIn(time, search.clock)) <= DAY_MS;
  const said =
    written.length > 0
      ? written
      : (note || isOneDay) && time && (named?.isDoer || asksAll || search.intent.asksNews)
        ? [...(await writtenDownIn(search, MAX_SAID)), ...(await saidStep(search, MAX_SAID)).found]
        : [];
  const told = note && records.length === 0 && listed?.topic.length === 0 ? await toldOf(search) : [];
  if (told.length > 0) note = undefined;
  const people = await step('people', () => peopleStep(search, question, [...records, ...texts.flat()], weigh));
  const waiting = await step('needs_you', needsYouStep);
  const outside = await step('connected_tools', connectedToolStep);

  await nextTurn();
  const { maxSources } = search.reach.options;
  const usual = withoutCopies(inTurns([waiting, people, records, ...texts, said, told, outside]));
  await weighEach([...usual.slice(0, maxSources), ...candidates.values()]);
  const least = Math.max(...usual.slice(0, maxSources).map(worthOf), 0);
  const isBeyond = (found: Found) => !usual.slice(0, maxSources).includes(found);
  const near = isGuess ? [...candidates.values()].sort((a, b) => bestGuessOf(b) - bestGuessOf(a)) : [];
  const hasGuess = usual.length > 0 || (near[0] !== undefined && bestGuessOf(near[0]) >= LEAST_GUESS.alone);
  const guessed = near.filter((found) => hasGuess && bestGuessOf(found) >= LEAST_GUESS.beside).slice(0, MAX_GUESSES);
  const fullest = (search.judgedPostId ? [] : [...changes, ...candidates.values()])
    .filter((found) => isBeyond(found) && worthOf(found) > least)
    .filter((found) => weigh(found)[0]!.coverage >= MIN_BEST_SCORE && !weigh(found)[0]!.isOther)
    .sort((a, b) => worthOf(b) - worthOf(a));
  const fuller = [...new Set([...guessed.filter(isBeyond), ...fullest])].slice(0, Math.ceil(OTHERS_SHARE * maxSources));
  // They take the places of the last, unless those are guesses themselves.
  const first = usual.slice(0, maxSources);
  const others = first.filter((found) => !guessed.includes(found));
  const left = Math.max(0, maxSources - fuller.length - (first.length - others.length));
  const dropped = new Set(others.slice(left));
  // The record behind a text that is asked about tells more than that, but not the very same text.
  const all = withoutCopies([...first.filter((found) => !dropped.has(found)), ...fuller, ...usual]).filter(
    (each) => !pinned || textOf(each) !== textOf(pinned),
  );
  const found = folded([...(pinned ? [pinned] : []), ...all], maxSources);
  for (const each of found) if (!each.heading) weigh(each);
  // They count as well what was found in other words than the question's.
  for (const row of tools) {
    const its = found.filter((each) => each !== pinned && !each.heading && SEARCHED_BY[each.kind] === row.name);
    if (row.status === 'ok') row.count = Math.max(row.count, its.length);
  }
  return { found, pinned, evidence, guessOf, asked, note, tools, privateRoomsExcluded };
}

function snippetOf({ passages, weights }: Found): string {
  const cut = (text: string) => (weights ? bestPassage(weights, text, MAX_PASSAGE) : text);
  const by = ({ who, isUndone }: Passage) => (isUndone ? `${who} (${STATES.undone})` : who);
  return passages
    .map((passage) => (passages.length > 1 && passage.who ? `${by(passage)}: ${cut(passage.text)}` : cut(passage.text)))
    .join('\n');
}

const MAX_TITLE = 200;

const MAX_WORDS = 320;

/** A session opens where it was said, and the page lights up the words. */
function hrefOf({ href, kind }: Found, { wanted }: Asked, [best]: Evidence[] = []): string | null {
  if (kind !== 'room' || !href || !best?.passage.messageId) return href;
  // Those that stand together can light up together.
  const [said = ''] = answeringSentences(best, wanted, MAX_WORDS).join(' ').split(' … ');
  const words = new URLSearchParams({ message: best.passage.messageId, words: clip(said, MAX_WORDS) });
  return `${href.split('?')[0]}?${words}`;
}

export const sourcesOf = ({ found, evidence, asked }: Retrieved): AskSource[] =>
  found.map((each, index) => {
    const { kind, id, title, subtitle, at, score } = each;
    const href = hrefOf(each, asked, evidence.get(each));
    const snippet = snippetOf(each);
    return { n: index + 1, kind, id, title: clip(title, MAX_TITLE), subtitle, snippet, href, at, score, used: false };
  });
