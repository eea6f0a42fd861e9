/** How well a text answers a question, by its words: for an answer that no model writes, and for saying when it is unsure. */
import { MAX_QUESTION_CHARS } from '../../common/ask';
import { sentencesOf } from '../search/passages';
import { byStem } from '../search/stems';
import { wordsOf } from '../search/words';
import type { Asked, Concept, Read, Wanted } from './asked';
import type { Found, Passage } from './found';
import { holds, lettersOf } from './held-words';
import { clausesOf, isQuestion } from './intent';
import { DAY, MONTH, NUMBERS, wantedBy } from './read-question';
import { DAY_MS } from './time-span';

const GIVES: Record<Wanted, RegExp> = {
  presence:
    /\bI(?:['’]m| am|['’]ll be| will be) (?:\p{L}+ ){0,2}(?:at|in|on|with|by) |\b(?:off|away|(?<![Ww]elcome )back|out|gone|holidays?|vacation|sick|ill|home|remote(?:ly)?|here|there|leave|travel\p{L}*|office)\b|\b(?:from|in|at|to) (?!(?:Jan|Feb|Mar|Apr|May|Jun|Jul|Aug|Sep|Oct|Nov|Dec|Mon|Tue|Wed|Thu|Fri|Sat|Sun))\p{Lu}/u,
  time: new RegExp(
    `\\d{1,2}(?::\\d\\d|st|nd|rd|th| ?[ap]m|\\.\\d{1,2}\\.)|\\b(?:(?:at|until|till|from|since|by|to|before|after|around) (?:\\d+|${NUMBERS.slice(1).join('|')})|\\d+ (?:${MONTH})|(?:${MONTH}) \\d+|(?:mon|tues|wednes|thurs|fri|satur|sun)days?|today|tomorrow|tonight|yesterday|noon|midnight|(?:every|each) (?:other |first |last |second )?(?:\\d|two|three|four|six|\\w*day|night|week|month|quarter|year|hour|minute|morning|evening|spring|summer|autumn|winter)|(?:daily|nightly|weekly|monthly|yearly)(?! \\p{L}{3})|(?<!\\ban? )(?:week(?:s|end)?|months?|quarter|year)|at (?:one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve)|(?:first|last|next) (?:\\p{L}+ )?(?:\\p{L}*day|week|weekend)|sunset|sunrise|dawn|dusk|dark|the day (?:after|before)|as soon as|once (?:an?|per|every)|until (?:the|we|it|all|everybody) |only (?:after|when|if|on|in)|whenever|when an? |(?:older than|within) \\d+|from \\p{L}.{2,25} on|morning|evening|afternoon|christmas|${MONTH.replace('|may', '')})\\b`,
    'iu',
  ),
  number: new RegExp(
    `\\d|\\b(?:${NUMBERS.join('|')}|half|twice|once|an? (?:minute|hour|day|week|month|quarter|year|night)|dozen|hundred|thousand|million|no limit|unlimited|none|free|forty|thirty|twenty|fifty|sixty|seventy|eighty|ninety|fifteen)\\b`,
    'i',
  ),
  person:
    /\b(?:[Nn]obody|[Nn]o one|[Ee]verybody|[Ee]veryone|[Aa]nybody|[Aa]ll of us|only (?:for )?\p{L}+s)\b|(?:^|[^\p{L}])(?:I|I['’](?:m|ll|ve|d)|me|my)(?![\p{L}])|(?<=[\p{Ll},;:’'] )(?<!\b(?:in|at|near) )(?!(?:Mon|Tues|Wednes|Thurs|Fri|Satur|Sun)day|(?:January|February|March|April|May|June|July|August|September|October|November|December)\b)\p{Lu}\p{Ll}+|^(?!(?:For|The|In|On|At|From|With|To|Our|Some|All|No|This|These|Those|That|If|When|As|By|Of|And|But|It|There|Only|Not) )\p{Lu}\p{Ll}+ (?:is|has|was|will|does|takes|goes|can|and|\p{Ll}{2,}s)\b/u,
  place:
    /\b(?:as an?|beside|between|upstairs|downstairs|online|in|at|on|under|behind|to|from|near|next to|inside|onto|into|over)\b|https?:|\//i,
  reason:
    /\bwhy\b.{5,100}?:|\b(?:because|since|so that|reasons?|due to|otherwise|too|to avoid|therefore|thus|cause[ds]?|com(?:es?|ing) from|came from|in order to|thanks to|rather|instead|less|fewer|cheaper|better|worse|lost|went down|broke|couldn['’]t|can['’]t|doesn['’]t|didn['’]t|kept|made|had (?:been |just |only )?\p{L}{3,})\b|, (?:so|as|there['’]s|there (?:is|was|are|were))\b/iu,
};

/** Whether a text speaks of somebody by name, or of its writer. */
export const namesSomebody = (text: string): boolean => GIVES.person.test(text);

/** What stands behind the figures of a text, such as "euros". */
const unitsIn = (text: string): Set<string> =>
  new Set(
    [...text.replaceAll('%', ' percent').matchAll(/\d[\d.,]* *(\p{L}+)/gu)].map(([, unit]) => unit!.toLowerCase()),
  );

const OFF = '(?:cancell?ed|called off|put off|postponed)';
/** "The party is cancelled" answers when it is, and where. */
const IS_OFF = new RegExp(
  `(?:\\b(?:is|are|was|were|be|been|got|we|had to)|['’](?:s|re|ve)) (?:\\p{L}+ )?${OFF}\\b`,
  'iu',
);

const ANOTHER_TIME = `(?:hours?|days?|weeks?|months?) (?:later|earlier)|(?:stays|remains) until|slip(?:s|ped) to|brought forward|${OFF}`;
const MOVED = new RegExp(
  `\\b(?:moves? to|moved to|push(?:es|ed) (?:back )?to|shift(?:s|ed) to|takes place|instead of|${ANOTHER_TIME})\\b`,
  'i',
);

/** Whether a later text says the same anew with other figures, or tells of a change in it. */
export function takesUp(later: string, earlier: string): boolean {
  if (!CHANGED.test(later) && !MOVED.test(later)) return false;
  const plain = (text: string) => text.replaceAll('%', ' percent').replace(/(\d)(?:st|nd|rd|th)\b/g, '$1');
  const [now, before] = [later, earlier].map((text) => new Set(byStem(wordsOf(plain(text))).keys())) as [
    Set<string>,
    Set<string>,
  ];
  const shared = [...now].filter((word) => before.has(word)).length;
  if (shared >= 2 && MOVED.test(later)) return true;
  const units = unitsIn(earlier);
  const isSameUnit = [...unitsIn(later)].some((unit) => units.has(unit));
  return shared >= (isSameUnit ? 2 : 4) && shared / Math.min(now.size, before.size) >= (isSameUnit ? 0.3 : 0.5);
}

const A_DAY = new RegExp(`\\b${DAY}`, 'iu');
/** "We open in January and not in December." */
const GIVEN_UP = new RegExp(
  `(?:\\b(?:not|never|no longer|instead of|rather than)|n['’]t) (?:\\p{L}+ ){0,3}?(?:the )?(\\d+(?:[.:,]\\d+)*|(?:${MONTH})|(?:mon|tues|wednes|thurs|fri|satur|sun)day)(?:st|nd|rd|th)?(?!\\p{L})`,
  'giu',
);
/** "We open on 15 January" leaves out what opens. */
const OF_WHAT_WAS_SAID =
  /\b(?:we|it|they|this|that|everything)(?:['’]\p{L}+)?(?: (?:will|can|only|now|has to|have to|must))? (\p{L}+)/giu;

/** Also as in "We get them for 4,900 each". */
const A_PRICE =
  /(?:[€$£] ?|\b(?:for|costs?|pays?|paid|price is|at) )(\d+(?:[.,]\d+)*)(?!\d|[.,]\d| ?(?:\p{L}*day|weeks?|months?|years?|hours?|minutes?|people|[ap]m|o['’]clock|:)\b)/iu;

/** The first day that a text names, however it is written. */
function dayIn(text: string): string | undefined {
  const day = A_DAY.exec(text)?.[0].toLowerCase();
  return day && `${/\d+/.exec(day)} ${/[a-z]{3}/.exec(day)}`;
}

/** Whether a later text may speak of the same thing and give its day or figure up, though it names the thing otherwise or not at all. */
export function contests({ concepts, read, wanted, asksMoney }: Asked, later: string, earlier: string): boolean {
  if (!wanted || wanted === 'reason' || wanted === 'presence') return false;
  const { stems } = read(earlier);
  const hasShared = () => [...read(later).stems.keys()].filter((stem) => stems.has(stem)).length > 1;
  const givenUp = [...later.matchAll(GIVEN_UP)].map(([, what]) => wordsOf(what!));
  if (givenUp.length > 0 && hasShared()) {
    const before = new Set(wordsOf(earlier.replace(/(\d)(?:st|nd|rd|th)\b/g, '$1')));
    if (givenUp.some((what) => what.every((word) => before.has(word)))) return true;
  }
  const isOfSame = () =>
    concepts.some(
      (concept) =>
        !concept.isLight &&
        !concept.isTold &&
        !concept.isName &&
        holds(concept, read(later)) > 0.9 &&
        holds(concept, read(earlier)) > 0.9,
    );
  if (asksMoney) {
    const [price, priceBefore] = [later, earlier].map((text) => A_PRICE.exec(text)?.[1]?.replace(/[.,]/g, ''));
    if (price && priceBefore && price !== priceBefore && isOfSame()) return true;
  }
  if (wanted !== 'time') return false;
  const [day, dayBefore] = [dayIn(later), dayIn(earlier)];
  if (!day || !dayBefore || day === dayBefore) return false;
  if (hasShared() && isOfSame()) return true;
  return [...later.matchAll(OF_WHAT_WAS_SAID)].some(([, deed]) =>
    concepts.some(
      (concept) => !concept.isName && holds(concept, read(deed!)) > 0.9 && holds(concept, read(earlier)) > 0.9,
    ),
  );
}

const NAMES_A_DAY = new RegExp(
  `\\b(?:${DAY}|\\d{1,2}(?:st|nd|rd|th)|(?:mon|tues|wednes|thurs|fri|satur|sun)days?|today|tomorrow|tonight|next|${MONTH.replace('|may', '')})\\b`,
  'iu',
);

/** "We go bowling instead, at 4" leaves the day as it was. */
export const keepsItsDay = ({ wanted }: Asked, earlier: string, later: string): boolean =>
  wanted === 'time' &&
  A_DAY.test(earlier) &&
  !NAMES_A_DAY.test(later) &&
  !MOVED.test(later.replace(/\binstead of\b/gi, ' '));

export interface Evidence {
  passage: Passage;
  sentences: string[];
  /** What each holds of the question. */
  held: number[];
  /** How much of the question the source holds, from 0 to 1. */
  coverage: number;
  /** The same, whichever of several things of the kind it speaks of. */
  ofAny: number;
  gives: boolean;
  /** For choosing among sources. */
  worth: number;
  isSure: boolean;
  /** It answers if nothing else comes near it. */
  isLikely: boolean;
  /** It holds all that the question speaks of. */
  isWhole: boolean;
  /** Of an answer of this kind the rest may be said in other words. */
  isTyped: boolean;
  /** How many of the things and deeds that the question speaks of are there. */
  common: number;
  /** A thing that the question speaks of isn't there. */
  lacksThing: boolean;
  /** Of the question's words, those that aren't there, or only in other words. */
  unsaid: Concept[];
  /** Whether it has a number of what is to be counted. */
  counts?: boolean;
  /** A name isn't there, or it is about another thing of the kind. */
  isOther: boolean;
  /** It says itself why. */
  hasCause: boolean;
  /** It only follows on a question for something else, and names nothing itself. */
  isAside: boolean;
  /** It may speak of the same as an older text, and differs from that. */
  isContest?: boolean;
}

/** What tells of a change holds from then on. */
export const CHANGED = new RegExp(
  `\\b(?:moves?|moved|push(?:es|ed) back|shift(?:s|ed)|${ANOTHER_TIME}|chang(?:es?|ed)|now|no longer|from (?:today|tomorrow|now on|next|(?:mon|tues|wednes|thurs|fri|satur|sun)day|${MONTH})|instead|any ?more|delayed|new|again|replac\\w+|switch\\w*|raised|lowered)\\b`,
  'i',
);

/** Also as in "Working from home today". */
const FIRST_PERSON =
  /(?<![\p{L}])(?:I|I['’](?:m|ll|ve|d)|[Mm](?:e|y|ine))(?![\p{L}])|^\W*(?:[Ww]orking|[Rr]unning|[Ll]eaving|[Tt]aking|[Oo]ff|[Oo]ut|[Aa]way|[Bb]ack|[Hh]ome|[Ss]ick|[Ii]ll) (?:from|on|in|at|late|early|till?|until|for|a|the|today|tomorrow|next|this|with|again)\b/u;

/** What a message answers counts nearly like its own words, and what merely stands before it little. */
const [ANSWERED, BEFORE] = [0.85, 0.3];
/** From here on a text holds the very word, or answers it. */
const SAID = ANSWERED * 0.85;

/** Who looks for somebody has nobody yet. */
const SEEKS =
  /\b(?:(?:I|we) (?:still )?need (?:somebody|someone|anybody|anyone|(?:an?|one|two|three|four|\d+|some|more) (?:\p{L}+ )?(?:volunteers?|people|persons?|helpers?|hands))|looking for (?:somebody|someone|volunteers?|people)|(?:can|could|would) (?:somebody|someone|anybody|anyone)|volunteers? (?:needed|wanted|for))\b/iu;

/** What a message asks for last. */
export function askedIn(text: string): Wanted | undefined {
  const question = sentencesIn(text).findLast(isQuestion);
  const kind = question === undefined ? undefined : wantedBy(question.slice(0, MAX_QUESTION_CHARS));
  return kind ?? (SEEKS.test(text) ? 'person' : undefined);
}

function worthBefore(passage: Passage, { text, onlyAsks, isRequest, at }: Passage, steps: number): number {
  const isSoon = steps === 1 && (passage.at ?? 0) - (at ?? 0) < DAY_MS;
  return isSoon && (onlyAsks || isRequest || SEEKS.test(text) || sentencesOf(text).some(isQuestion))
    ? ANSWERED
    : BEFORE;
}

const SUM =
  /\b(?:there (?:are|were)|we(?:['’]re| are) at|right now|currently|so far|(?:we|they) (?:have|had|own|need|want)(?! (?:an?|to|the|no|been|another)\b)|altogether|in all|total)\b/i;
const COUNT = new RegExp(
  `(?:\\d[\\d.,]*|\\b(?:${NUMBERS.slice(2).join('|')}|dozen|hundred|thousand|\\p{L}+ty))$`,
  'iu',
);

/** Whether a sentence has a number before what is counted. */
function isCounted({ unit, read, asksTotal }: Asked, sentence: string): boolean {
  const words = sentence.split(/[\s,;]+/);
  // "We ordered 400 bikes" tells nothing of how many there are, and "Four vans" does.
  if (asksTotal && !SUM.test(sentence) && !COUNT.test(words[0]!)) return false;
  return words.some(
    (word, at) =>
      words.slice(Math.max(0, at - 3), at).some((before) => COUNT.test(before)) && holds(unit!, read(word)) >= 0.5,
  );
}

/** "The insurance pays" says who does, though it is nobody's name. */
function hasDoer({ concepts, read }: Asked, sentence: string): boolean {
  const words = sentence.split(/[\s,;]+/);
  return concepts.some(
    (deed) =>
      deed.isTold &&
      holds(deed, read(sentence)) >= ANSWERED &&
      words.some((word, at) => {
        if (holds(deed, read(word)) < ANSWERED) return false;
        const before = words[at - 1] ?? '';
        return (
          (wordsOf(before).length > 0 || /^(?:we|you|they|he|she)$/i.test(before)) &&
          !concepts.some((concept) => holds(concept, read(before)) > 0)
        );
      }),
  );
}

/** Whether a sentence has an answer of the kind that is wanted, which is nothing that the question says itself. */
function tells(asked: Asked, sentence: string): boolean {
  const { wanted, measure, concepts } = asked;
  if (!wanted) return true;
  if (wanted === 'person' && SEEKS.test(sentence)) return false;
  if (IS_OFF.test(sentence) && (wanted === 'place' || (wanted === 'time' && !asked.isPast))) return true;
  const asking = new Set(concepts.flatMap(({ word, personId }) => (personId ? [] : word)));
  const isNew = (word: string) => !asking.has(word.toLowerCase().replace(/['’]s$/, ''));
  const rest =
    wanted === 'person' || wanted === 'number'
      ? sentence.replace(/[\p{L}\p{N}][\p{L}\p{N}'’]*/gu, (word) => (isNew(word) ? word : '…'))
      : wanted === 'reason' && asked.isNegated
        ? sentence.replace(/\b\p{L}+n['’]t\b/gu, '…')
        : sentence;
  return (
    (GIVES[wanted].test(rest) || (wanted === 'person' && hasDoer(asked, sentence))) && (!measure || measure.test(rest))
  );
}

const SURE = 0.64;
const MIN_READ = 0.25;

const withoutBlockMarks = (line: string) => line.replace(/^(?:(?:#{1,6}|[-*+]|\d+[.)]) +|> *)+/, '');

const sentencesIn = (text: string): string[] =>
  sentencesOf(text.replace(/^ *(?:```|~~~).*$/gm, ''))
    .map(withoutBlockMarks)
    .flatMap(clausesOf)
    .filter((sentence) => /[\p{L}\p{N}]/u.test(sentence) && !/^\d+[.)]$/.test(sentence));

const REFERS = /^\W*(?:it|they|that|this|these|those|we|each|both|he|she|i|one)\b/i;

const OF_MONEY = /^(?:costs?|pric|charg|pa(?:y|id)|earn|fees?$|rent|salar|take|spen[dt]|money)/;

/**
 * What a price must stand with to be the one that is asked for. "We use Mollie. Stripe wanted 20,000 euros" doesn't say
 * what Mollie costs.
 */
const pricedIn = ({ asksMoney, concepts, read }: Asked, title: string, text: string): Concept[] =>
  asksMoney
    ? concepts.filter(
        (concept) =>
          !concept.isLight &&
          !OF_MONEY.test(concept.word) &&
          holds(concept, read(text)) >= 0.5 &&
          holds(concept, read(title)) < 0.5,
      )
    : [];

/** Whether a text has an answer of the kind that is wanted, in its sentences or in what stands beside them. */
function answers(
  asked: Asked,
  { kind, title }: Found,
  sentences: string[],
  { coverage, isWhole, hasDeed }: Pick<Evidence, 'coverage' | 'isWhole'> & { hasDeed: boolean },
): boolean {
  const { wanted, measure, isPast, read } = asked;
  if (!wanted) return true;
  const priced = pricedIn(asked, title, sentences.join(' '));
  const isOnIt = (sentence: string) =>
    REFERS.test(sentence) || priced.every((thing) => holds(thing, read(sentence)) >= 0.5);
  if (sentences.some((sentence) => !isQuestion(sentence) && tells(asked, sentence) && isOnIt(sentence))) return true;
  if (kind !== 'room' && !measure && GIVES[wanted].test(title)) return true;
  // When it happened stands below what was written of it.
  if (wanted === 'time') return isPast && kind === 'room' && coverage > 0.95;
  // Whose it is stands below an issue.
  if (wanted === 'person') return kind === 'issue' && (isWhole || (hasDeed && coverage >= SURE));
  // Beside what happened stands why, with or without a "because".
  return wanted === 'reason' && isWhole && (sentences.length > 1 || coverage > 0.75);
}

/** The worth of words that are hardly alike. */
const LEAST = 0.35;
const MIN_QUOTED = 12;
/** What a text is worth more that is about the question before, or was its answer. */
const [CARRIED, ASKED_ON] = [0.25, 0.4];

function shareOf(concepts: Concept[], text: Read, title: Read | undefined): number {
  const total = concepts.reduce((sum, { weight }) => sum + weight, 0);
  const worthOf = (concept: Concept) => Math.max(holds(concept, text), title ? holds(concept, title) : 0);
  return total > 0 ? concepts.reduce((sum, concept) => sum + concept.weight * worthOf(concept), 0) / total : 0;
}

/** What each passage of a source says to the question, the best first. */
export function evidenceIn(asked: Asked, found: Found): Evidence[] {
  const { concepts: own, carried, answered, wanted, span, read } = asked;
  // Why an issue failed or was dropped is what its outcome tells, and its state needn't be said there.
  const state = found.kind === 'issue' && wanted === 'reason' ? found.subtitle.split(' · ')[0]! : '';
  const title = found.kind === 'room' ? undefined : read(`${found.title} ${found.sort ?? state}`);
  const asksOutcome = own.some((concept) => !concept.isLight && holds(concept, read(state)) > 0);
  const all = found.passages.map(({ text }) => read(text));
  const evidence: Evidence[] = [];
  for (const [index, passage] of found.passages.entries()) {
    const sentences = sentencesIn(passage.text);
    if (sentences.length === 0) continue;
    const author = passage.personId;
    // Whoever asks on about what was just quoted needn't name it again.
    const isAskedOn =
      answered !== undefined &&
      sentences.map(lettersOf).some((said) => said.length >= MIN_QUOTED && answered.includes(said));
    const concepts = isAskedOn ? [...own, ...carried] : own;
    const total = concepts.reduce((sum, { weight }) => sum + weight, 0);
    const heavy = concepts.reduce((sum, { weight, isLight }) => sum + (isLight ? 0 : weight), 0);
    const isOwn = FIRST_PERSON.test(passage.text);
    const inOne = (concept: Concept, text: Read) =>
      concept.personId && concept.personId === author ? (isOwn ? 1 : concept.isDoer ? 0.6 : 0.4) : holds(concept, text);
    const beside = found.passages.slice(0, index).map((other, at) => ({
      text: all[at]!,
      share: worthBefore(passage, other, index - at),
    }));
    const worthOf = new Map(
      concepts.map((concept) => {
        if (isAskedOn && carried.includes(concept)) return [concept, 1] as const;
        const own = Math.max(inOne(concept, all[index]!), title ? holds(concept, title) : 0);
        return [concept, Math.max(own, ...beside.map(({ text, share }) => share * holds(concept, text)))] as const;
      }),
    );
    let held = 0;
    let heldOfAny = 0;
    let isMissing = false;
    let isOther = false;
    // How much of what matters is said in the question's own words.
    let exact = 0;
    for (const [concept, worth] of worthOf) {
      const isOfAnother = concept.of && worth > 0 && worthOf.get(concept.of)! < LEAST;
      heldOfAny += concept.weight * worth;
      held += concept.weight * (isOfAnother ? 0.3 * worth : worth);
      if (!concept.isLight && worth >= SAID) exact += concept.weight;
      const isUnnamed = concept.isName && worth < 0.5;
      if (isOfAnother || isUnnamed) isMissing = true;
      if (isOfAnother || (isUnnamed && concept.isOwnName)) isOther = true;
    }
    // Beside the name nothing else of the question is there either.
    if (isMissing && own.every((concept) => concept.isLight || worthOf.get(concept)! < 0.5)) isOther = true;
    const coverage = total > 0 ? held / total : 0;
    const isExact = exact >= (wanted === 'reason' ? 0.99 : 0.5) * heavy;
    // Whatever is spoken of must be there, if only by another name. What is done may be said in many ways.
    const hasCause = wanted === 'reason' && sentences.some((sentence) => GIVES.reason.test(sentence));
    const needsAll = !wanted || (wanted === 'reason' && !hasCause) || wanted === 'person' || wanted === 'place';
    const isWhole = [...worthOf].every(
      ([concept, worth]) =>
        concept.isLight || worth >= (concept.isTold && wanted ? 0.6 : 0.5) || (concept.isTold && !needsAll),
    );
    const hasDeed = [...worthOf].every(([{ isTold, isLight }, worth]) => !isTold || isLight || worth >= 0.5);
    // "Who wrote it?" asks for whoever did just that.
    const lacksDeed = [...worthOf].some(
      ([{ isTold, isLight, isAttribute }, worth]) =>
        (isAttribute || (asked.asksDoer && isTold && isLight)) && worth < 0.5,
    );
    const bySentence = sentences.map((sentence) => {
      // It won't be quoted.
      if (coverage < MIN_READ) return 0;
      const text = read(sentence);
      const sum = concepts.reduce((rest, concept) => rest + concept.weight * inOne(concept, text), 0);
      return (total > 0 ? sum / total : 0) / (isQuestion(sentence) ? 2 : 1);
    });
    // The very question was asked before, and this came next.
    const before = found.passages[index - 1];
    const isReply =
      before !== undefined &&
      (before.onlyAsks || before.isRequest) === true &&
      wanted !== undefined &&
      wantedBy(before.text.slice(0, MAX_QUESTION_CHARS)) === wanted;
    const names = concepts.filter(({ isLight }) => !isLight);
    const isAside =
      before !== undefined &&
      wanted !== undefined &&
      !isReply &&
      !before.isRequest &&
      names.length > 0 &&
      names.every((concept) => inOne(concept, all[index]!) < LEAST && !(title && holds(concept, title) >= LEAST)) &&
      askedIn(before.text) !== wanted;
    const isOfUnit =
      asked.unit !== undefined &&
      ((title !== undefined && holds(asked.unit, title) >= 0.5) ||
        (asked.asksTotal && holds(asked.unit, all[index]!) >= 0.9));
    const counts = asked.unit
      ? sentences.some(
          (sentence) =>
            isCounted(asked, sentence) ||
            (isOfUnit && (SUM.test(sentence) || /^\d\S* of \d/.test(sentence)) && GIVES.number.test(sentence)),
        )
      : undefined;
    const gives =
      !wanted ||
      isReply ||
      (asksOutcome && !passage.personId) ||
      answers(asked, found, sentences, { coverage, isWhole, hasDeed });
    const isOfTime = asked.time !== undefined && `${found.title} ${passage.text}`.toLowerCase().includes(asked.time);
    // What is said afterwards is of another time.
    const isLater = span !== undefined && !isOfTime && (passage.at ?? 0) >= span.to;
    const worth =
      coverage +
      (counts ? 0.25 : 0) +
      (isOfTime ? 0.12 : 0) +
      (wanted ? (gives ? 0.08 : -0.1) : 0) +
      0.12 * Math.max(...bySentence) +
      (isLater ? -0.2 : 0) +
      (isAskedOn ? ASKED_ON : CARRIED * shareOf(carried, all[index]!, title)) +
      (isReply ? 0.15 : 0) +
      (passage.onlyAsks ? -0.5 : passage.isRequest ? -0.25 : 0) +
      (passage.isUndone ? -0.3 : 0) +
      (found.isLearned ? -0.08 : 0) +
      (found.isByAgent ? (wanted === 'reason' ? -0.1 : -0.04) : 0);
    // Of somebody's many words, those are meant that hold what else is asked.
    const isAnyOfTheirs =
      wanted !== 'presence' &&
      concepts.length > 1 &&
      concepts.every((concept) => concept.personId || worthOf.get(concept)! < 0.5);
    const lacksThing = [...worthOf].some(([concept, worth]) => !concept.isLight && !concept.isTold && worth < 0.5);
    // That something costs 390 euros doesn't say what the crane costs.
    const things = concepts.filter(
      ({ isLight, isTold, word }) => !isLight && !isTold && !(asked.asksMoney && OF_MONEY.test(word)),
    );
    const isOfNone = wanted !== undefined && things.length > 0 && things.every((thing) => worthOf.get(thing)! < LEAST);
    // Much is sold, and little of it is meant.
    const isAnyDeed =
      !wanted &&
      !asked.asksDoer &&
      concepts.some(({ isLight }) => !isLight) &&
      concepts.every(({ isLight, isTold }) => isLight || isTold);
    const isSure =
      !lacksDeed &&
      !isAnyDeed &&
      !lacksThing &&
      !isAside &&
      counts !== false &&
      (!(asked.asksDoer || asked.isYesNo) || isWhole) &&
      !isAnyOfTheirs &&
      !isLater &&
      coverage >= SURE &&
      !isMissing &&
      isExact &&
      gives &&
      !passage.onlyAsks &&
      !passage.isUndone;
    const hasExact = isOfTime || [...worthOf].some(([concept, worth]) => !concept.isLight && worth >= SAID);
    const isLikely =
      hasExact &&
      !isOfNone &&
      !lacksDeed &&
      !isAnyOfTheirs &&
      !isLater &&
      !isMissing &&
      !isAnyDeed &&
      (counts !== false || (!asked.asksTotal && isWhole && coverage > 0.9 && heavy >= 1)) &&
      gives &&
      !passage.onlyAsks &&
      !passage.isUndone;
    evidence.push({
      passage,
      sentences,
      held: bySentence,
      coverage,
      ofAny: total > 0 ? heldOfAny / total : 0,
      gives,
      worth,
      isSure,
      isLikely,
      isWhole,
      isTyped: !needsAll,
      common: [...worthOf].filter(([{ isLight }, worth]) => !isLight && worth >= 0.5).length,
      lacksThing,
      unsaid: concepts.filter((concept) => worthOf.get(concept)! < SAID),
      counts,
      isOther,
      hasCause,
      isAside,
    });
  }
  return evidence.sort((a, b) => b.worth - a.worth);
}

const MAX_SENTENCES = 5;

/** The sentences that answer, in their order: the best, and those beside it in which the answer stands. */
export function answeringSentences({ sentences, held }: Evidence, wanted: Wanted | undefined, room: number): string[] {
  const best = held.indexOf(Math.max(...held));
  const chosen = new Set([best]);
  const length = () => [...chosen].reduce((sum, at) => sum + sentences[at]!.length + 1, 0);
  const gives = (at: number) => !wanted || GIVES[wanted].test(sentences[at]!);
  const others = [...sentences.keys()]
    .filter((at) => at !== best && !isQuestion(sentences[at]!))
    .sort((a, b) => {
      const rank = (at: number) => (wanted && gives(at) ? 0.3 : 0) + held[at]! - 0.05 * Math.abs(at - best);
      return rank(b) - rank(a);
    });
  for (const at of others) {
    if (chosen.size === MAX_SENTENCES || length() + sentences[at]!.length > room) break;
    chosen.add(at);
  }
  // What tells before it asks is quoted with its question.
  for (const at of chosen) if (/[,;]$/.test(sentences[at]!) && sentences[at + 1]) chosen.add(at + 1);
  return [...chosen]
    .sort((a, b) => a - b)
    .flatMap((at, index, all) => (index > 0 && at - all[index - 1]! > 1 ? ['…', sentences[at]!] : sentences[at]!));
}
