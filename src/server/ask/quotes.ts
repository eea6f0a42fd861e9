/** The answer without a model: the sources' own sentences, with who and when. Where they may not be meant, it says so. */

import { grouped } from '../core/grouped';
import { clip } from '../search/passages';
import { byStem } from '../search/stems';
import { dayOf, wordsOf } from '../search/words';
import type { Asked, Read } from './asked';
import {
  type Certainty,
  certaintyOf,
  isOfOther,
  isWithin,
  LEADS,
  LEAST_GUESS,
  nextTo,
  type Quote,
  saidBy,
  timeOf,
} from './certainty';
import { answeringSentences, CHANGED, type Evidence, keepsItsDay, takesUp } from './evidence';
import type { Found } from './found';
import { coverageOf, holds, lettersOf } from './held-words';
import { type Intent, isQuestion } from './intent';
import type { Retrieved } from './retrieve';
import { STATES } from './states';
import { NOTHING_WAITS, WAITING } from './steps/needs-you';
import { STANDS } from './steps/records';
import type { Clock } from './time-span';

const MAX_SENTENCE = 400;
const MAX_QUOTE = 320;
const MAX_DETAIL = 200;
const MAX_TASK = 100;
/** Of one answer, and of one that asks for all that was decided or said. */
const [MAX_QUOTES, MAX_ALL] = [3, 8];
/** Stands before what was written in a time in which nothing was done. */
const SAID_THEN = 'Written in that time:';
/** What holds less of the question than this is no guess worth making. */
const MIN_GUESS = 0.3;
/** The same where it has one of the question's own things and the kind of answer that is asked for. */
const MIN_LIKELY = 0.25;
/** "The lift works again" says little of "the lift to the tower". */
const MIN_STATE = 0.2;
/** What answered another question of the same kind may hold few of its words. */
const MIN_REPLY = 0.45;
/** How far another source may be behind the best to be quoted beside it. */
const BESIDE = { coverage: 0.06, worth: 0.16 };

/** Somebody's words stay words: no citation, picture or tag, and of a link its text. Their inline code stays code. */
const asWords = (text: string): string =>
  text.replace(/(?<!`)`[^`]+`(?!`)|(?<!!)\[([^\]\n]*)\]\([^()\s]+\)|[\\`[\]<]|~(?=~)/g, (found, label?: string) => {
    if (label !== undefined) return asWords(label);
    return found.length > 1 ? found : `\\${found}`;
  });

function itemOf({ found, n }: Pick<Quote, 'found' | 'n'>, asksWhy: boolean): string {
  const { kind, title, subtitle, passages, heading, together } = found;
  if (together) return together.map((each) => itemOf({ found: each, n }, asksWhy)).join('\n');
  const isTold = (heading === STANDS || asksWhy) && passages[0]!.text !== title;
  const detail = isTold ? `: ${clip(passages[0]!.text, MAX_DETAIL)}` : '';
  const text =
    kind === 'person'
      ? `**${asWords(title)}**: ${asWords(passages[0]!.text)}`
      : `${asWords(title)} (${asWords(subtitle)})${asWords(detail)}`;
  return `- ${text} [${n}]`;
}

/** The message that the asked-about text was taken from tells nothing new. */
const isEchoOf = (pinned: Found | undefined, { kind }: Found, { passage }: Evidence): boolean => {
  const asked = lettersOf(pinned?.passages[0]?.text ?? '');
  return kind === 'room' && asked !== '' && lettersOf(passage.text).includes(asked);
};

const ALIKE = 0.6;
const UNLIKE = /^(?:\d+|today|now|week|from|until|monday|tuesday|wednesday|thursday|friday|saturday|sunday)$/;

/** Whether the newer one leaves out what is asked about, so that the older one may still hold for that. */
function leavesOut(old: Quote, newer: Quote, { concepts, read, asksNow }: Asked): boolean {
  const [before, now] = [read(saidBy(old)), read(saidBy(newer))];
  return concepts.some(
    (concept) =>
      !concept.isLight &&
      !concept.isTold &&
      concept.isKnown &&
      holds(concept, before) > 0.9 &&
      holds(concept, now) < 0.5 &&
      // "The weather is back" speaks of the weather API.
      !(asksNow && concept.of && holds(concept.of, now) > 0.9) &&
      // "The fee rises" is that of the tickets, where nothing else was said.
      !concepts.some((whole) => whole.of === concept && holds(whole, now) > 0.9),
  );
}

/** Two sentences that say the same of another time, or one that tells of a change: the newer one holds. */
function isReplacedBy(old: Quote, newer: Quote, asked: Asked): boolean {
  const { wanted } = asked;
  if (newer.found.isByAgent || newer.evidence.passage.isRequest || leavesOut(old, newer, asked)) return false;
  if (keepsItsDay(asked, old.evidence.passage.text, newer.evidence.passage.text)) return false;
  if (old.evidence.counts && newer.evidence.counts === false) return false;
  if ((newer.evidence.passage.at ?? 0) <= (old.evidence.passage.at ?? 0)) return false;
  const isAsMuch = newer.evidence.coverage >= old.evidence.coverage - BESIDE.coverage;
  if (wanted && wanted !== 'reason' && isAsMuch && newer.evidence.gives && CHANGED.test(newer.evidence.passage.text))
    return true;
  const [a, b] = [old, newer].map(({ evidence: { sentences, held } }) => {
    const best = sentences[held.indexOf(Math.max(...held))]!;
    return new Set([...byStem(wordsOf(best).filter((word) => !UNLIKE.test(word))).keys()]);
  }) as [Set<string>, Set<string>];
  const shared = [...a].filter((word) => b.has(word)).length;
  return shared >= 2 && shared / Math.min(a.size, b.size) >= ALIKE;
}

const saidIn = ({ found, evidence: { sentences, held } }: Quote) =>
  `${found.kind === 'room' ? '' : found.title} ${sentences[held.indexOf(Math.max(...held))]!}`;

/** Both speak of the same two things, and the newer one tells of a change. */
function isChanged(old: Quote, newer: Quote, { concepts, read, wanted, asksNow }: Asked): boolean {
  if (wanted === 'reason' || newer.found.isByAgent || !CHANGED.test(newer.evidence.passage.text)) return false;
  const [before, now] = [old, newer].map((each) => read(each.evidence.passage.text)) as [Read, Read];
  const shared = concepts.filter(
    (concept) =>
      !concept.isLight && (asksNow || !concept.isTold) && holds(concept, before) > 0.9 && holds(concept, now) > 0.9,
  );
  return shared.length >= (asksNow ? 1 : 2);
}

const isOverBy = (old: Quote, newer: Quote, asked: Asked): boolean =>
  newer.found !== old.found &&
  !(old.evidence.counts && newer.evidence.counts === false) &&
  timeOf(newer) > timeOf(old) &&
  newer.evidence.gives &&
  newer.evidence.ofAny >= (asked.asksNow ? MIN_STATE : MIN_GUESS) &&
  (takesUp(saidIn(newer), saidIn(old)) || isChanged(old, newer, asked)) &&
  !keepsItsDay(asked, old.evidence.passage.text, newer.evidence.passage.text) &&
  !leavesOut(old, newer, asked);

/** What says the same anew, or how things are by now where that is asked. */
function renewed(old: Quote, quotes: Quote[], asked: Asked): Quote {
  const { asksNow, concepts, read, wanted } = asked;
  if (wanted === 'reason') return old;
  const names = concepts.filter(({ isName }) => isName);
  const newer = quotes.filter((each) => {
    const { passage, ofAny } = each.evidence;
    if (each.found.isByAgent || passage.isRequest || passage.onlyAsks) return false;
    if ((passage.at ?? 0) <= (old.evidence.passage.at ?? 0) || ofAny < (asksNow ? MIN_STATE : MIN_GUESS)) return false;
    const isOfThem = names.every(
      (name) =>
        holds(name, read(passage.text)) === 1 ||
        (each.found.kind === 'room' &&
          each.evidence.gives &&
          name.personId !== undefined &&
          name.personId === passage.personId),
    );
    if (asksNow && names.length > 0 && isOfThem) return true;
    return isOverBy(old, each, asked);
  });
  return newer.sort((a, b) => b.evidence.passage.at! - a.evidence.passage.at!)[0] ?? old;
}

/** How much of the question the one must hold that nothing else comes near, and how far the next must be behind. */
const AHEAD = {
  whole: { coverage: 0.45, by: 0.15, enough: 0.82 },
  withoutDeed: { coverage: 0.55, by: 0.25 },
  withoutThing: { coverage: 0.58, by: 0.35 },
  /** Causes and times are told in words of their own. */
  told: { coverage: 0.5, by: 0.15 },
  /** Where a long question has much in common with one text alone. */
  long: { coverage: 0.62, by: 0.35 },
};
const LONG = 3;

/** Common words alone are in many texts, which may speak of anything. */
function isOneOfMany(best: Quote | undefined, quotes: Quote[], asked: Asked): boolean {
  const { concepts } = asked;
  const weight = concepts.reduce((sum, concept) => sum + (concept.isLight ? 0 : concept.weight), 0);
  if (!best || weight >= 1 || best.evidence.coverage >= 0.95) return false;
  return quotes.some(
    (each) =>
      each.found !== best.found &&
      each.evidence.gives &&
      !isOverBy(each, best, asked) &&
      each.evidence.worth > best.evidence.worth - AHEAD.whole.by &&
      !isWithin(each, best) &&
      !isWithin(best, each),
  );
}

/** What seems to answer counts as the answer where nothing else could be meant. */
function aheadOfAll(quotes: Quote[], asked: Asked): Quote[] {
  const { wanted, asksNow, isYesNo, asksDoer } = asked;
  const all = quotes.filter(({ evidence }) => !evidence.passage.isRequest && !evidence.passage.onlyAsks);
  const telling = all.filter((old) => all.every((newer) => !isOverBy(old, newer, asked)));
  const as = telling.filter(({ evidence }) => evidence.coverage >= telling[0]!.evidence.coverage - BESIDE.coverage);
  const best = asksNow ? as.sort((a, b) => timeOf(b) - timeOf(a))[0] : telling[0];
  if (!best?.evidence.isLikely) return [];
  const { isWhole, isTyped, lacksThing, coverage, common } = best.evidence;
  const isLong = wanted === undefined && !asksDoer && asked.concepts.filter(({ isLight }) => !isLight).length >= LONG;
  // Who did another thing, or why, is no answer.
  if (!isWhole && !isTyped && !isLong && (wanted !== undefined || lacksThing || isYesNo || asksDoer)) return [];
  const isTold = isTyped && common > 1 && (wanted === 'reason' || wanted === 'time');
  const least =
    AHEAD[isWhole ? 'whole' : isTold ? 'told' : isLong ? 'long' : lacksThing ? 'withoutThing' : 'withoutDeed'];
  const next = telling.filter(
    (each) =>
      each.found !== best.found &&
      each.evidence.gives &&
      !isWithin(each, best) &&
      !isWithin(best, each) &&
      !(asksNow && timeOf(each) < timeOf(best)),
  );
  // Several may tell the same.
  if (isWhole && coverage >= AHEAD.whole.enough) return [best];
  const lead = coverage - Math.max(0, ...next.map(({ evidence }) => evidence.coverage));
  return coverage >= least.coverage && lead >= least.by ? [best] : [];
}

function quoteOf({ found, evidence, n }: Quote, { asked }: Retrieved, clock: Clock): string {
  const { title, kind } = found;
  const { passage } = evidence;
  const words = answeringSentences(evidence, asked.wanted, MAX_QUOTE)
    .map((sentence) => clip(sentence, MAX_SENTENCE))
    .join(' ');
  // The title may be the answer, or say what the sentence speaks of.
  const ofWords = asked.concepts.every(({ isLight }) => isLight) ? [] : asked.concepts.map(({ word }) => word);
  const tells =
    kind !== 'room' &&
    !words.toLowerCase().includes(title.toLowerCase()) &&
    (kind === 'issue' ||
      ofWords.length === 0 ||
      ofWords.some((word) => coverageOf(asked, [word], title) > coverageOf(asked, [word], words)));
  // What an agent answers may make sense only with its task.
  const task = found.passages[found.passages.indexOf(passage) - 1];
  const by =
    [
      passage.who,
      passage.at && dayOf(passage.at, clock.zone),
      // How an issue stands, as its source says it.
      kind === 'issue' && found.subtitle.split(' · ')[0]!.toLowerCase(),
      task?.isRequest && `asked “${clip(task.text, MAX_TASK)}”`,
      passage.isUndone && STATES.undone,
    ]
      .filter(Boolean)
      .join(', ') || title;
  return `> ${asWords(tells ? `${title}: ${words}` : words)}\n>\n> — ${asWords(by)} [${n}]`;
}

function pinnedQuote({ passages, title }: Found, n: number): string {
  const text = clip(passages[0]!.text.replace(/\s+/g, ' '), MAX_SENTENCE);
  return `> ${asWords(text)}\n>\n> — ${asWords(title)} [${n}]`;
}

export interface Quoted {
  text: string;
  isSure: boolean;
}

/** Undefined when nothing that was found is worth telling. */
export function quotedAnswer(retrieved: Retrieved, intent: Intent, clock: Clock): Quoted | undefined {
  const { found, pinned, evidence, asked, note } = retrieved;
  const numbered = found.map((each, index) => ({ found: each, n: index + 1 }));
  const lists = grouped(
    numbered.filter((each) => each.found.heading),
    (each) => each.found.heading,
  ).map(([heading, items]) => `${heading}:\n\n${items.map((item) => itemOf(item, intent.asksWhy)).join('\n')}`);

  const quotes = numbered
    .filter((each) => !each.found.heading && each.found !== pinned)
    .flatMap((each): Quote[] => {
      const its = evidence.get(each.found) ?? [];
      return its.filter((one) => !isEchoOf(pinned, each.found, one)).map((one) => ({ ...each, evidence: one }));
    })
    .sort((a, b) => b.evidence.worth - a.evidence.worth);
  const quoted = (each: Quote) => quoteOf(each, retrieved, clock);
  const guessOf = (each: Quote) => retrieved.guessOf(each.found, each.evidence);
  // What was taken back neither answers nor makes anything else out of date.
  const standing = quotes.filter(({ evidence }) => !evidence.passage.isUndone);
  /** Where one quote may not be the answer, the next often is. */
  function guess(certainty: Exclude<Certainty, 'sure'>, its: Quote[]): string[] {
    const sourcesOf = (quotes: Quote[]) => new Set(quotes.map((each) => each.found)).size;
    const best = its[0]!;
    const lasting = standing.filter(
      (each) =>
        !its.some((one) => one.evidence === each.evidence || isWithin(each, one)) &&
        !isReplacedBy(each, best, asked) &&
        !isOverBy(each, best, asked),
    );
    const all = sourcesOf(its) > 1 ? its : [...its, ...nextTo(best, lasting, asked, certainty, guessOf)];
    return [LEADS[certainty][sourcesOf(all) > 1 ? 1 : 0], ...all.map(quoted)];
  }
  // Without a subject of its own, whatever was decided or said in that time is asked for.
  const asksAll =
    !intent.asksWho && asked.concepts.every(({ isLight }) => isLight) && quotes.some((each) => each.found.isAsked);
  const certain = quotes.filter((each) => each.evidence.isSure || (asksAll && each.found.isAsked));
  const sure = certain.length > 0 ? certain : aheadOfAll(standing, asked);
  const renewing = sure.flatMap((each) => {
    const newer = renewed(each, standing, asked);
    // What the outing is about still holds when its day has changed.
    return newer === each || asked.wanted || asked.asksNow || asked.isYesNo ? newer : [each, newer];
  });
  const lasting = [...new Set(renewing)].filter(
    (each) => asksAll || !sure.some((other) => isReplacedBy(each, other, asked)),
  );
  // Whom the question asks for stands in the list, and a task says less than what became of it.
  const hasPeople = found.some(({ kind }) => kind === 'person') && found.some(({ heading }) => heading === STANDS);
  const telling = lasting.filter((each) => !each.evidence.passage.isRequest);
  const worthy = hasPeople ? [] : telling.length > 0 ? telling : lasting;
  const [best] = asksAll || intent.people?.isDoer || !isOneOfMany(worthy[0], standing, asked) ? worthy : [];
  const chosen = !best
    ? []
    : asksAll
      ? worthy.slice(0, MAX_ALL)
      : worthy
          .filter(
            ({ evidence: { coverage, worth } }) =>
              coverage >= best!.evidence.coverage - BESIDE.coverage && worth >= best!.evidence.worth - BESIDE.worth,
          )
          .filter(
            (each, index, all) => !all.slice(0, index).some((other) => isWithin(each, other) || isWithin(other, each)),
          )
          .slice(0, MAX_QUOTES);

  // Who asks in the middle of what they tell may have been answered, and an issue has its outcome.
  function withReply(each: Quote): Quote[] {
    const { passages, kind } = each.found;
    const next = passages[passages.indexOf(each.evidence.passage) + 1];
    const reply = evidence.get(each.found)?.find(({ passage }) => passage === next);
    const isOpen =
      kind === 'issue' ||
      (kind === 'room' && (each.evidence.passage.isRequest || each.evidence.sentences.some(isQuestion)));
    return isOpen && reply && !chosen.some((other) => other.evidence === reply)
      ? [each, { ...each, evidence: reply }]
      : [each];
  }
  const answered = chosen.flatMap(withReply);
  const rest = standing.filter((each) => !answered.some(({ evidence }) => evidence === each.evidence));
  // What belongs to a text that is asked about, or to a time or person, needn't answer anything.
  const certainty = !best || asksAll || pinned ? 'sure' : certaintyOf(best, rest, asked);
  const asAnswer = certainty === 'sure' ? answered.map(quoted) : guess(certainty, answered);
  // Who is behind a quote is no surer than that.
  if (certainty !== 'sure' && found.every(({ heading, kind }) => !heading || kind === 'person')) {
    asAnswer.splice(1, 0, ...lists.splice(0));
  }
  const isFree =
    intent.asksNeeds && !intent.records && note !== NOTHING_WAITS && found.every(({ heading }) => heading !== WAITING);
  // Where nothing was done, what was said then may still tell.
  const isOfThen = note !== undefined && asksAll && asAnswer.length > 0;
  const told = [...(note ? [note] : []), ...(isOfThen ? [SAID_THEN, ...asAnswer, ...lists] : [...lists, ...asAnswer])];
  // What a tagged issue is about it tells itself, and others only beside that.
  const record = quotes.find((each) => pinned?.kind === 'issue' && each.found.id === pinned.id);
  const own = record && !answered.includes(record) ? quoteOf(record, retrieved, clock) : undefined;
  if (pinned?.kind === 'issue' && intent.words.length === 0 && answered.length > 0) {
    told.unshift(own ?? pinnedQuote(pinned, found.indexOf(pinned) + 1));
  }
  const stands = found.filter(({ heading }) => heading === STANDS);
  const isLoose = lists.length > 0 && certainty === 'sure' && stands.length > 0 && stands.every((each) => each.isLoose);
  if (isLoose) told.unshift(LEADS.probable[stands.length > 1 ? 1 : 0]);
  if (lists.length + answered.length > 0) {
    return {
      text: [...told, ...(isFree ? [NOTHING_WAITS] : [])].join('\n\n'),
      isSure: certainty === 'sure' && !isLoose,
    };
  }

  if (pinned) {
    const itself = pinnedQuote(pinned, found.indexOf(pinned) + 1);
    return { text: own ?? `I found nothing else about this.\n\n${itself}`, isSure: true };
  }
  const isGuess = (each: Quote) =>
    !isOfOther(each) && !each.evidence.passage.onlyAsks && guessOf(each) >= LEAST_GUESS.alone;
  const nearest =
    quotes.find(
      (each) =>
        !isOfOther(each) &&
        (each.evidence.coverage >= (each.evidence.isLikely ? MIN_LIKELY : MIN_GUESS) ||
          (each.evidence.gives && each.evidence.worth >= MIN_REPLY)),
    ) ?? standing.filter(isGuess).sort((a, b) => guessOf(b) - guessOf(a))[0];
  if (!nearest) return undefined;
  return { text: [note, ...guess('near', withReply(nearest))].filter(Boolean).join('\n\n'), isSure: false };
}
