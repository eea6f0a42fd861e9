/** Whether a quote stands as the answer, or is only probably it. Where a thing is written nowhere, texts still speak of it. */

import { MONTHS, wordsOf } from '../search/words';
import type { Asked, Concept } from './asked';
import { askedIn, CHANGED, contests, type Evidence, namesSomebody } from './evidence';
import type { Found, Passage } from './found';
import { holds, lettersOf } from './held-words';
import { isQuestion } from './intent';
import { DAY, NUMBERS } from './read-question';

export interface Quote {
  found: Found;
  evidence: Evidence;
  /** The number of its source. */
  n: number;
}

export type Certainty = 'sure' | 'probable' | 'near';

/** What stands before one or several quotes that may not be the answer. */
export const LEADS: Record<Exclude<Certainty, 'sure'>, [one: string, several: string]> = {
  probable: ['This is probably it, but I may be wrong:', 'One of these is probably it, but I may be wrong:'],
  near: ["I'm not sure. The nearest is this:", "I'm not sure. The nearest are these:"],
};

export const timeOf = ({ evidence }: Quote) => evidence.passage.at ?? 0;

/** Each text is compared with many others. */
const letters = new WeakMap<Passage, string>();

function lettersIn({ evidence: { passage } }: Quote): string {
  const known = letters.get(passage) ?? lettersOf(passage.text);
  letters.set(passage, known);
  return known;
}

export const isWithin = (part: Quote, whole: Quote) => lettersIn(whole).includes(lettersIn(part));

/** Whether neither text holds the other. */
const isApart = (a: Quote, b: Quote) => a.evidence !== b.evidence && !isWithin(a, b) && !isWithin(b, a);

/** "The password" may be that of another thing, unless more of the question stands beside it. */
export const isOfOther = ({ evidence: { isOther, common, unsaid } }: Quote) =>
  isOther && (common < 2 || unsaid.some(({ isOwnName }) => isOwnName));

/** From here on a later text may be the newer word on the matter. */
const AS_MUCH = 0.6;
/** What a text must hold at least to be sure of its time. */
const MOST = 0.7;

/** With the title, unless that is a session's. */
export const saidBy = ({ found, evidence }: Quote) =>
  `${found.kind === 'room' ? '' : found.title} ${evidence.passage.text}`;

/** What was said since on the same thing. "The workshop is put off" may mean the one that is asked for. */
function laterWords(best: Quote, quotes: Quote[], asked: Asked): Quote[] {
  const { concepts, read, wanted } = asked;
  const things = concepts.filter(
    (concept) => !concept.isLight && !concept.isTold && holds(concept, read(best.evidence.passage.text)) > 0.9,
  );
  const isChange = ({ evidence: { passage, gives } }: Quote) =>
    wanted !== undefined &&
    wanted !== 'reason' &&
    gives &&
    CHANGED.test(passage.text) &&
    things.some((thing) => holds(thing, read(passage.text)) > 0.9);
  const isAsMuch = ({ evidence: { coverage, gives, counts } }: Quote) =>
    gives && coverage >= AS_MUCH && !(best.evidence.counts && !counts);
  return quotes.filter(
    (each) =>
      timeOf(each) > timeOf(best) &&
      // A task names a thing, and says nothing new of it.
      each.found.kind !== 'issue' &&
      !each.found.isByAgent &&
      isApart(each, best) &&
      (isAsMuch(each) || isChange(each) || contests(asked, saidBy(each), saidBy(best))),
  );
}

/** "We won 5,000 euros with the course" doesn't say what it costs. */
const PRICED = /\b(?:costs?|pric(?:es?|ed)|pa(?:ys?|id)|fees?|charges?|rent(?:s|ed)?|bills?)\b/i;

/** Which one it is, a name says. */
const NAMES_ONE =
  /(?<=[\p{Ll}\p{N},;:’'"] )(?!I\b|(?:Mon|Tues|Wednes|Thurs|Fri|Satur|Sun)day|(?:January|February|March|April|May|June|July|August|September|October|November|December)\b)\p{Lu}[\p{L}\p{N}]+|["“`]/u;

/** Whether a text names one of a kind, and doesn't merely speak of such things. */
function namesOne({ conceptOf, read }: Asked, kind: string, { found, evidence }: Quote): boolean {
  return (
    found.kind !== 'room' &&
    holds(conceptOf(kind.toLowerCase()), read(found.title)) >= 0.5 &&
    NAMES_ONE.test(evidence.passage.text)
  );
}

const IS = "(?:['’]s|is|are|was|were|will be|now|called|named|with|[:=])";
/** "Our landlord complained to Abena" and "The office has a new password, ask me" name it, and don't say who or what it is. */
const GIVEN = new RegExp(
  `…,? ?(?:${IS}(?!\\p{L})|["“\`]|\\d|\\p{Lu}\\p{Ll}+)|(?:${IS}|\\p{Lu}\\p{Ll}+,) (?:(?!(?:an?|no|any|some|another)\\b)\\p{L}+ ){0,3}…`,
  'u',
);

/** Whether a text says what a thing is that it speaks of. */
const givesValue = (thing: Concept, { found, evidence }: Quote, { read }: Asked): boolean =>
  (found.kind !== 'room' && holds(thing, read(`${found.title} ${found.sort ?? ''}`)) > 0.9) ||
  evidence.sentences.some((sentence) =>
    GIVEN.test(
      sentence.replace(/[\p{L}\p{N}][\p{L}\p{N}-]*/gu, (word) => (holds(thing, read(word)) > 0.9 ? '…' : word)),
    ),
  );

/** "In frost nobody goes up" doesn't say why nobody is there today. */
function isOfItsTime({ named, time }: Asked, quote: Quote): boolean {
  const at = timeOf(quote);
  return !named || !time || (at >= named.from && at < named.to) || saidBy(quote).toLowerCase().includes(time);
}

const A_MONTH = new RegExp(`\\b(?:${MONTHS.join('|')})\\b`);

/** "I have the phone in October" doesn't say who had it in September. */
const isOfOtherMonth = ({ month }: Asked, text: string): boolean =>
  month !== undefined && !text.includes(month) && A_MONTH.test(text);

/** "Customers wrote that nothing can be heard" doesn't tell why. */
const COMPLAINS =
  /\b(?:wrote|writes?|complain(?:s|ed)?|report(?:s|ed)?|says?|said|told (?:us|me)|asks?|asked|wonders?) (?:that|about|why|whether|if|for)\b/i;

/** "The sauna is closed on Friday" only says again what is asked, and "The jetty is closed, the planks are rotten" tells why. */
const TELLS_MORE = /[,;:–—(]|\b(?:when|after|for|by|to)\b/;

const GAVE_UP = /^(?:cancel|drop|abandon|reject|scrap|fail)/;

/** Whether a text may tell why, and not just that it is so. What an issue asks for doesn't say why it was given up. */
const hasReason = ({ found, evidence: { passage, hasCause, sentences, held } }: Quote, { concepts }: Asked): boolean =>
  hasCause ||
  (found.kind === 'issue'
    ? passage !== found.passages[0] || !concepts.some(({ word }) => GAVE_UP.test(word))
    : TELLS_MORE.test(sentences[held.indexOf(Math.max(...held))]!));

const UNNAMED =
  /\b(?:some(?:body|one)|whoever|(?:two|three|four|five|six|\d+|several|many|some|a few) (?:people|persons|others|colleagues|customers|guests))\b/i;
const CALLED = /\b(?:called|named|names? (?:is|are|was|were)|name['’]s)\b|["“]/i;

/** "A woman lost her ring" and "Somebody has the trailer" don't say who. An issue is also that of its people. */
const saysWho = ({ found: { kind }, evidence: { passage } }: Quote): boolean =>
  (kind === 'issue' || namesSomebody(passage.text)) && !UNNAMED.test(passage.text);

const FIGURE = new RegExp(`\\d|\\b(?:${NUMBERS.join('|')}|half|an?|once|twice|every)\\b`, 'i');
const BESIDE_FIGURE = 0.45;
/** "It goes up on 18 November" doesn't say how heavy it is. */
const DATES = new RegExp(`\\b${DAY}`, 'giu');

/** Whether a figure stands beside what is asked about. The next sentence may count something else. */
const hasFigure = ({ evidence: { sentences, held } }: Quote): boolean =>
  sentences.some((sentence, at) => FIGURE.test(sentence.replace(DATES, '')) && held[at]! >= BESIDE_FIGURE);

const FIRST_WORDS = 4;

/** Whether a text is about a thing, and doesn't only name it on the way. */
const isAbout = (thing: Concept, { found, evidence }: Quote, { read }: Asked): boolean =>
  (found.kind !== 'room' && holds(thing, read(found.title)) > 0.9) ||
  // Then it answers a question about that.
  holds(thing, read(evidence.passage.text)) === 0 ||
  evidence.sentences.some(
    (sentence) => !isQuestion(sentence) && holds(thing, read(wordsOf(sentence).slice(0, FIRST_WORDS).join(' '))) > 0.9,
  );

/**
 * What people say in a chat is seldom meant as the answer, unless somebody had asked. Whoever was sought by that is no
 * answer to "what".
 */
function isSaidInPassing({ found: { kind, passages }, evidence: { passage } }: Quote, asked: Asked): boolean {
  const before = passages[passages.indexOf(passage) - 1];
  const asksWhom = asked.asksDoer || asked.wanted === 'person';
  const isAnswer = before?.onlyAsks === true && (askedIn(before.text) === 'person') === asksWhom;
  return kind === 'room' && passage.personId != null && !isAnswer;
}

/** Whether a text says nothing of what the question before asked of its own subject. */
function isOfOtherDeed(quote: Quote, { carried, read }: Asked): boolean {
  const deeds = carried.filter(({ isTold }) => isTold);
  return deeds.length > 0 && deeds.every((deed) => holds(deed, read(saidBy(quote))) < 0.5);
}

/** How sure a quote is that seems to answer. */
export function certaintyOf(best: Quote, quotes: Quote[], asked: Asked): Certainty {
  const { wanted, asksMoney, asksDoer, asksNow, isYesNo, hasSubject } = asked;
  const { unsaid, counts, coverage, common, isAside, isContest } = best.evidence;
  // Of an issue the next quote tells what became of it.
  if (wanted === 'reason' && !hasReason(best, asked)) return best.found.kind === 'issue' ? 'probable' : 'near';
  if (!hasSubject || counts === false || isAside || isContest || wanted === 'presence') return 'probable';
  if (wanted === 'reason' && best.found.kind !== 'issue' && !best.evidence.hasCause && COMPLAINS.test(saidBy(best))) {
    return 'probable';
  }
  if (asked.which && !wanted && !namesOne(asked, asked.which, best)) return 'probable';
  if (asked.valueOf && !givesValue(asked.valueOf, best, asked)) return 'probable';
  if (wanted === 'reason' && !isOfItsTime(asked, best)) return 'probable';
  if ((asksDoer || wanted === 'person') && !saysWho(best)) return 'probable';
  if (wanted === 'person' && isOfOtherMonth(asked, saidBy(best))) return 'probable';
  if (asked.asksName && !CALLED.test(saidBy(best))) return 'probable';
  if (asked.ofAll && !saidBy(best).toLowerCase().includes(asked.ofAll)) return 'probable';
  if (wanted === 'number' && !hasFigure(best)) return 'probable';
  // After "When does the cheese come?" not all that is said of bread answers "And the bread?"
  if (asked.asksTheSame && isOfOtherDeed(best, asked)) return 'probable';
  // How things are changes, and who mends them seldom writes it down.
  if (((!wanted && (!isYesNo || asksNow)) || wanted === 'person') && isSaidInPassing(best, asked)) return 'probable';
  // A single word may stand in any text.
  const [thing, ...others] = asked.concepts.filter(({ isLight }) => !isLight);
  const isAnyReason = wanted === 'reason' && thing?.isTold === true;
  if (thing && others.length === 0 && (isAnyReason || !isAbout(thing, best, asked) || unsaid.length > 0)) {
    return 'probable';
  }
  if (asksMoney && (unsaid.length > 0 || !PRICED.test(saidBy(best)))) return 'probable';
  if (wanted !== 'reason' && laterWords(best, quotes, asked).length > 0) return 'probable';
  if (unsaid.length === 0) return 'sure';
  // A time beside the thing is seldom that of another.
  if (wanted === 'time') return coverage >= MOST ? 'sure' : 'probable';
  const isPlain = wanted === 'reason' || (wanted === undefined && !asksDoer && !isYesNo);
  // Of one thing alone much may be told: "Which customer left us?"
  const mustBeSaid = ({ isLight, isAttribute, isTold }: Concept) => !isLight || isAttribute || (isTold && common < 2);
  return isPlain && !unsaid.some(mustBeSaid) ? 'sure' : 'probable';
}

/** What a later text is worth more that may be the newer word. */
const LATER = 0.15;
/** What is worth less is no guess worth making, by itself and beside another. */
export const LEAST_GUESS = { alone: 0.6, beside: 0.4 };
/** How many more are shown beside one that isn't sure. */
const MORE: Record<Exclude<Certainty, 'sure'>, number> = { probable: 1, near: 2 };

/** What else may be meant beside a quote that isn't sure. */
export function nextTo(
  best: Quote,
  quotes: Quote[],
  asked: Asked,
  certainty: Exclude<Certainty, 'sure'>,
  guessOf: (quote: Quote) => number,
): Quote[] {
  const worthOf = (each: Quote) => guessOf(each) + (timeOf(each) > timeOf(best) ? LATER : 0);
  const near = quotes.filter(
    (each) =>
      isApart(each, best) &&
      !isOfOther(each) &&
      !each.evidence.passage.isRequest &&
      !each.evidence.passage.onlyAsks &&
      guessOf(each) >= LEAST_GUESS.beside,
  );
  const inOrder = (its: Quote[]) => its.sort((a, b) => worthOf(b) - worthOf(a));
  // What may be the newer word comes first.
  const others = [...new Set([...inOrder(laterWords(best, quotes, asked)), ...inOrder(near)])];
  return others
    .filter((each, at) => others.slice(0, at).every((other) => isApart(each, other)))
    .slice(0, MORE[certainty]);
}
