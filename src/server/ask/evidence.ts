/** How well a text answers a question, by its words: for an answer that no model writes, and for saying when it is unsure. */
import type { Database } from '../core/database';
import { sentencesOf } from '../search/passages';
import { questionOf } from '../search/question';
import { weigher } from '../search/search-index';
import { byStem } from '../search/stems';
import { wordsOf } from '../search/words';
import { messageIndex } from './capture/captured';
import type { Found, Passage, Search } from './found';
import { isOfDeciding, isQuestion } from './intent';
import { issueIndex } from './steps/issues';
import { wordsLike } from './thesaurus';
import { DAY_MS, type Span, timeNamedIn } from './time-span';
import { memoryIndex } from '../memory/memory';

/** One thing that a question speaks of. */
interface Concept {
  word: string;
  weight: number;
  isLight: boolean;
  /** The stems that stand for it, and how well. */
  forms: Map<string, number>;
  /** Whether anything in the workspace holds the word itself. */
  isKnown: boolean;
  /** A proper name, which nothing else can stand for. */
  isName: boolean;
  personId?: string;
  /** Known words that it may be a slip of, and the parts of a compound. */
  near(): string[];
  /** In "the wifi password", the password's wifi: without it another password is meant. */
  of?: Concept;
}

/** They are in many questions and say little of what is asked. */
const LIGHT_WORDS =
  `able actually agree already allowed always another anyone anything around available ask asked away bad best better big bit
   bring call called can cannot change come current currently day days deal different do does doing done easy else ever
   everybody everyone exactly far find first full general get getting give given go goes going gone good got great had
   handle happen happened happens hand hard have having help important instead just keep kept kind know known last late
   latest least left let like likely little long look looking lot made main make makes making many matter maybe mean
   means might month months more most much name need needed needs never new next nobody now number often old once one
   ones only open out over own part people person place plan planned plans point possible put question quite rather
   really right run said same say says second see seen send set shall should show side since someone something sometimes
   soon still stuff supposed sure take taken takes talk team tell thing things think thought time times today together
   told took tomorrow tonight total try turn type under up us use used uses using usually want wanted wants way week weeks
   well went where whether while whole why will within without word work worked working works would write wrote year
   years yes yesterday yet company office workspace anybody somebody currently monday tuesday wednesday thursday friday
   saturday sunday january february march april may june july august september october november december use thanks
   please many much rule rules policy process procedure info information details detail problem problems issue issues question
   answer story topic list status situation idea ideas whats decided decide decision decisions agree agreed happening`.split(
    /\s+/,
  );
let lightStems: Set<string> | undefined;
function isLightWord(word: string): boolean {
  lightStems ??= new Set(byStem(LIGHT_WORDS).keys());
  return lightStems.has(stemOf(word));
}

const LIGHT_WEIGHT = 0.3;
const MIN_WEIGHT = 0.45;
/** Of a word that no text holds, which may only be another way to say it. */
const UNKNOWN_WEIGHT = 0.8;

const MAX_PINNED = 8;

const NUMBERS = 'zero one two three four five six seven eight nine ten eleven twelve'.split(' ');

/** What a text holds, for looking concepts up in it. */
interface Read {
  stems: Set<string>;
  /** All its words, the small ones too, and each with the one before it. */
  words: Set<string>;
}

const RUN = /[\p{L}\p{N}\p{M}]+/gu;
const bare = (word: string) => word.replace(/s$/, '');

function readText(text: string): Read {
  const all = (text.toLowerCase().match(RUN) ?? []).slice(0, 2000);
  const words = new Set(all);
  for (let at = 1; at < all.length; at++) words.add(bare(all[at - 1]! + all[at]!));
  return { stems: new Set(byStem(wordsOf(text)).keys()), words };
}

const stemOf = (word: string): string => byStem([word]).keys().next().value ?? word;

/** Whether one is the other with a letter too many, missing, wrong, or two in each other's place. */
export function isTypoOf(typed: string, word: string): boolean {
  if (Math.abs(typed.length - word.length) > 1 || typed === word) return typed === word;
  let start = 0;
  while (start < typed.length && typed[start] === word[start]) start++;
  const [a, b] = [typed.slice(start), word.slice(start)];
  return (
    a.slice(1) === b.slice(1) ||
    a.slice(1) === b ||
    a === b.slice(1) ||
    (a[0] === b[1] && a[1] === b[0] && a.slice(2) === b.slice(2))
  );
}

const MIN_TYPO = 5;
const MIN_SHARED = 5;
const MIN_PREFIX = 4;

/** How well a text holds a concept, from 0 to 1. */
function holds({ word, forms, isKnown, isName }: Concept, { stems, words }: Read): number {
  let best = 0;
  for (const [form, worth] of forms) if (worth > best && (stems.has(form) || words.has(form))) best = worth;
  if (best >= 0.9) return best;
  if (words.has(bare(word))) return 1;
  if (isName || word.length < MIN_PREFIX) return best;
  for (const stem of stems) {
    if (stem[0] !== word[0] || stem.length < MIN_PREFIX) continue;
    if (!isKnown && (isTypoOf(word, stem) || stem.startsWith(word))) return 0.9;
    const shared = Math.min(stem.length, word.length);
    if (shared >= MIN_SHARED && stem.slice(0, shared) === word.slice(0, shared)) best = Math.max(best, 0.85);
  }
  if (!isKnown && best < 0.9) for (const other of words) if (other[0] === word[0] && isTypoOf(word, other)) return 0.9;
  return best;
}

/** "oncall" may be written "on-call", and "wifi" "Wi-Fi". */
function partsOf(word: string, isKnown: (word: string) => boolean): string[] {
  for (let at = 2; at <= word.length - 2; at++) {
    const parts = [word.slice(0, at), word.slice(at)];
    const searched = parts.filter((part) => wordsOf(part).length > 0);
    if (searched.length > 0 && searched.every(isKnown)) return searched;
  }
  return [];
}

/** The words of the index that a slip of the keys may have been meant for, but for its first letter. */
function nearWords(db: Database, word: string): string[] {
  if (word.length < MIN_TYPO) return [];
  db.exec("CREATE VIRTUAL TABLE IF NOT EXISTS temp.said_words USING fts5vocab('main', 'message_index', 'row')");
  db.exec("CREATE VIRTUAL TABLE IF NOT EXISTS temp.remembered_words USING fts5vocab('main', 'memory_index', 'row')");
  const stem = stemOf(word);
  return ['said_words', 'remembered_words'].flatMap((table) =>
    db
      .prepare<unknown[], string>(
        `SELECT term FROM temp.${table} WHERE term >= @first AND term < @next AND length(term) BETWEEN @least AND @most`,
      )
      .pluck()
      .all({ first: stem[0], next: `${stem[0]}\uffff`, least: stem.length - 1, most: stem.length + 1 })
      .filter((term) => isTypoOf(stem, term)),
  );
}

/** A run of words behind one of these names one thing. */
const DETERMINER = /\b(?:the|our|my|your|their|an?|this|that|which|what|whats|what['’]s|whose|for|of|any|new)\s+((?:[\p{L}\p{N}-]+\s*){2,5})/giu;

export type Wanted = 'time' | 'number' | 'person' | 'place' | 'reason';

const WANTED: [Wanted, RegExp][] = [
  ['reason', /\bwhy\b|\bhow come\b|\breasons?\b/i],
  ['number', /\bhow (?:many|much|long|big|old|fast|far|large|high|small|heavy)\b|\bwhat(?:['’]s| is| does| do)\b.*\b(?:cost|price|port|number|percentage|limit|budget|size)\b|\bwhich (?:port|number|version)\b/i],
  [
    'time',
    /(?:^|[,;:.?!] |\b(?:and|but|so|know|me|until|since|by) )when\b|\b(?:what (?:time|day|date)|which (?:day|date|week|month)|how (?:soon|often)|deadline|birthday)\b/i,
  ],
  ['place', /\bwhere\b/i],
  ['person', /(?:^|[,;:.?!] |\b(?:and|but|so|by|know|me|with|to|for|from) )who(?:m|se|['’]s)?\b/i],
];

const wantedBy = (question: string) => WANTED.find(([, pattern]) => pattern.test(question))?.[0];

const MONTH = 'jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sep(?:t(?:ember)?)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?';
const GIVES: Record<Wanted, RegExp> = {
  time: new RegExp(
    `\\d{1,2}(?::\\d\\d|st|nd|rd|th| ?[ap]m|\\.\\d{1,2}\\.)|\\b(?:(?:at|until|till|from|since|by|to|before|after|around) \\d|\\d+ (?:${MONTH})|(?:${MONTH}) \\d|(?:mon|tues|wednes|thurs|fri|satur|sun)days?|today|tomorrow|tonight|yesterday|noon|midnight|every|each|daily|nightly|weekly|monthly|yearly|week(?:s|end)?|months?|quarter|at (?:one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve)|year|morning|evening|afternoon|christmas|${MONTH.replace('|may', '')})\\b`,
    'i',
  ),
  number: new RegExp(`\\d|\\b(?:${NUMBERS.join('|')}|half|twice|once|an? (?:second|minute|hour|day|week|month|quarter|year|night)|dozen|hundred|thousand|million|no limit|unlimited|none|free|forty|thirty|twenty|fifty|sixty|seventy|eighty|ninety|fifteen)\\b`, 'i'),
  person: /(?:^|[^\p{L}])(?:I|I['’](?:m|ll|ve|d)|me|my|we)(?![\p{L}])|(?<=[\p{Ll},;:’'] )\p{Lu}\p{Ll}+|^\p{Lu}\p{Ll}+ (?:is|has|was|will|does|takes|goes|can|and|owns|looks|keeps|handles|runs|and)\b/u,
  place: /\b(?:in|at|on|under|behind|to|from|near|next to|inside|onto|into|over)\b|https?:|\//i,
  reason:
    /\b(?:because|since|so that|reasons?|due to|otherwise|too|to avoid|therefore|thus|cause[ds]?|com(?:es?|ing) from|came from|in order to|thanks to|rather|instead|less|fewer|cheaper|better|worse|lost|went down|broke|couldn['’]t|can['’]t|doesn['’]t|didn['’]t|kept|made)\b|, (?:so|as)\b/i,
};

export interface Asked {
  /** Of the words that are searched for. */
  concepts: Concept[];
  conceptOf(word: string): Concept;
  wanted?: Wanted;
  /** The time of which it asks how things were. */
  span?: Span;
  read(text: string): Read;
}

/** What the question asks, against what the workspace's texts hold at all. */
export function conceptsOf(search: Search, question: string): Asked {
  const { ctx, reach, intent, names } = search;
  const { orgId } = reach;
  const weighers = [memoryIndex, messageIndex, issueIndex].map((index) => weigher(index(ctx.db, orgId)));
  const isKnown = (word: string) => weighers.some((weigh) => weigh(`"${word}"`).count > 0);
  /** What is in many texts tells them less apart. */
  const rarityOf = (word: string) => {
    const weights = weighers.map((weigh) => weigh(`"${word}"`)).filter(({ count }) => count > 0);
    return weights.length > 0 ? Math.min(...weights.map(({ weight }) => (weight - 1.5) / 3.2)) : UNKNOWN_WEIGHT;
  };
  const stems = [...byStem(intent.words).values()];
  // Of a text that is asked about, its rarest words say what it is about.
  const ofPinned = questionOf(memoryIndex(ctx.db, orgId), intent.pinned ?? '').terms.slice(0, MAX_PINNED);
  // "RabbitMQ" is one thing, where it is written like that.
  const unique = stems.filter((word) => !stems.some((whole) => whole !== word && whole.includes(word) && isKnown(whole) && !new RegExp(`\\b${word}\\b`, 'i').test(question)));
  const capitals = new Set(
    [...question.matchAll(/(?<=[\p{L}\p{N},;:’'"“(] ?)(?<!^)\b\p{Lu}[\p{L}\p{N}]+/gu)].map(([word]) => word.toLowerCase()),
  );
  const people = new Map(
    (names?.people ?? []).flatMap(({ id, name }) => {
      const first = name.trim().toLowerCase().split(/\s+/)[0];
      return first && intent.people?.ids.includes(id) ? [[first, id] as const] : [];
    }),
  );

  const made = new Map<string, Concept>();
  function conceptOf(word: string): Concept {
    const stem = stemOf(word);
    const concept = made.get(stem) ?? makeConcept(word);
    made.set(stem, concept);
    return concept;
  }
  function makeConcept(word: string): Concept {
    const personId = people.get(word.replace(/['’]?s$/, '')) ?? people.get(word);
    const forms = new Map([[stemOf(word), 1]]);
    const number = NUMBERS.indexOf(word);
    if (number >= 0) forms.set(String(number), 1);
    else if (/^\d{1,2}$/.test(word) && NUMBERS[Number(word)]) forms.set(stemOf(NUMBERS[Number(word)]!), 1);
    const isName = personId !== undefined || (capitals.has(word) && wordsLike(word).length === 0 && !isLightWord(word));
    if (!isName) {
      for (const other of wordsLike(word)) {
        const parts = wordsOf(other);
        const form = parts.length === 1 ? stemOf(parts[0]!) : other.replace('-', '');
        if (!forms.has(form)) forms.set(form, 0.75);
        if (!forms.has(other)) forms.set(other, 0.75);
      }
    }
    const isLight = isLightWord(word) || isOfDeciding(word) || (/^\d+$/.test(word) && !isKnown(word));
    return {
      word,
      isLight,
      weight: isLight ? LIGHT_WEIGHT : isName ? 1 : Math.min(1, Math.max(MIN_WEIGHT, rarityOf(word))),
      forms,
      isKnown: isKnown(word),
      isName,
      personId,
      near: () => (isKnown(word) ? [] : [...partsOf(word, isKnown), ...nearWords(ctx.db, word).filter(isKnown)]),
    };
  }
  const concepts = [...new Set([...unique, ...ofPinned.map(({ word }) => word)].map(conceptOf))];

  const byWord = new Map(concepts.flatMap((concept) => [[concept.word, concept] as const]));
  for (const { 0: whole, 1: run, index } of question.matchAll(DETERMINER)) {
    const all = run!.trim().split(/\s+/);
    const said = all.slice(Math.max(0, all.findIndex((word) => wordsOf(word).length > 0)));
    const end = said.findIndex((word) => wordsOf(word).length === 0 || isLightWord(word.toLowerCase()));
    const inRow = wordsOf(said.slice(0, end < 0 ? undefined : end).join(' '));
    // In "does the sensor draw" the last one is what it does.
    if (/\b(?:do|does|did|can|will|should|could|would)\s*$/i.test(question.slice(0, index + (/^\S+/.exec(whole)?.index ?? 0)))) inRow.pop();
    for (let at = 1; at < inRow.length; at++) {
      const [modifier, head] = [byWord.get(inRow[at - 1]!), byWord.get(inRow[at]!)];
      if (modifier && head && !modifier.isLight && !modifier.personId) head.of = modifier;
    }
  }

  const known = new Map<string, Read>();
  return {
    concepts,
    conceptOf,
    span: intent.time && !intent.isPast ? timeNamedIn(intent.time, search.clock) : undefined,
    wanted: intent.asksDoer ? undefined : wantedBy(question),
    read(text) {
      const before = known.get(text);
      if (before) return before;
      const read = readText(text);
      known.set(text, read);
      return read;
    },
  };
}

/** How much of these words a text holds, from 0 to 1. */
export function coverageOf({ conceptOf, read }: Asked, words: string[], text: string): number {
  const meant = words.map(conceptOf);
  const total = meant.reduce((sum, { weight }) => sum + weight, 0);
  const held = read(text);
  return total > 0 ? meant.reduce((sum, concept) => sum + concept.weight * holds(concept, held), 0) / total : 0;
}

export interface Evidence {
  passage: Passage;
  sentences: string[];
  /** What each holds of the question. */
  held: number[];
  /** How much of the question the source holds, from 0 to 1. */
  coverage: number;
  gives: boolean;
  /** For choosing among sources. */
  worth: number;
  isSure: boolean;
  /** A name isn't there, or it is about another thing of the kind. */
  isOther: boolean;
}

/** What tells of a change holds from then on. */
export const CHANGED =
  /\b(?:moves?|moved|chang(?:es?|ed)|now|from (?:today|tomorrow|now on)|instead|no longer|any ?more|postponed|delayed|new|again|replac\w+|switch\w*|raised|lowered)\b/i;

const FIRST_PERSON = /(?<![\p{L}])(?:I|I['’](?:m|ll|ve|d)|me|my|mine)(?![\p{L}])/u;
/** What a message answers counts nearly like its own words, and what merely stands before it little. */
const [ANSWERED, BEFORE] = [0.85, 0.3];
function worthBefore(passage: Passage, { text, onlyAsks, isRequest, at }: Passage, steps: number): number {
  const isSoon = steps === 1 && (passage.at ?? 0) - (at ?? 0) < DAY_MS;
  return isSoon && (onlyAsks || isRequest || sentencesOf(text).some(isQuestion)) ? ANSWERED : BEFORE;
}
const SURE = 0.64;

const withoutBlockMarks = (line: string) => line.replace(/^(?:(?:#{1,6}|[-*+]|\d+[.)]) +|> *)+/, '');

const sentencesIn = (text: string): string[] =>
  sentencesOf(text.replace(/^ *(?:```|~~~).*$/gm, ''))
    .map(withoutBlockMarks)
    .filter((sentence) => /[\p{L}\p{N}]/u.test(sentence) && !/^\d+[.)]$/.test(sentence));

/** What each passage of a source says to the question, the best first. */
export function evidenceIn(asked: Asked, found: Found): Evidence[] {
  const { concepts, wanted, span, read } = asked;
  const total = concepts.reduce((sum, { weight }) => sum + weight, 0);
  const title = found.kind === 'room' ? undefined : read(`${found.title} ${found.sort ?? ''}`);
  const all = found.passages.map(({ text }) => read(text));
  const evidence: Evidence[] = [];
  for (const [index, passage] of found.passages.entries()) {
    const sentences = sentencesIn(passage.text);
    if (sentences.length === 0) continue;
    const author = passage.personId;
    const isOwn = FIRST_PERSON.test(passage.text);
    const inOne = (concept: Concept, text: Read) =>
      concept.personId && concept.personId === author ? (isOwn ? 1 : 0.5) : holds(concept, text);
    const worthOf = new Map(
      concepts.map((concept) => {
        const own = Math.max(inOne(concept, all[index]!), title ? holds(concept, title) : 0);
        const beside = all
          .slice(0, index)
          .map((text, at) => worthBefore(passage, found.passages[at]!, index - at) * holds(concept, text));
        return [concept, Math.max(own, ...beside)] as const;
      }),
    );
    let held = 0;
    let isMissing = false;
    // Not everything may be said in other words.
    let isExact = concepts.every(({ isLight }) => isLight);
    for (const [concept, worth] of worthOf) {
      const isOfAnother = concept.of && worth > 0 && worthOf.get(concept.of)! === 0;
      held += concept.weight * (isOfAnother ? 0.3 * worth : worth);
      if (!concept.isLight && worth >= ANSWERED * 0.85) isExact = true;
      if (isOfAnother || (concept.isName && worth < 0.5)) isMissing = true;
    }
    const coverage = total > 0 ? held / total : 0;
    const bySentence = sentences.map((sentence) => {
      const text = read(sentence);
      const sum = concepts.reduce((rest, concept) => rest + concept.weight * inOne(concept, text), 0);
      return (total > 0 ? sum / total : 0) / (isQuestion(sentence) ? 2 : 1);
    });
    // The very question was asked before, and this came next.
    const before = found.passages[index - 1];
    const isReply = before?.onlyAsks === true && wanted !== undefined && wantedBy(before.text) === wanted;
    const gives =
      !wanted ||
      isReply ||
      (found.kind !== 'room' && GIVES[wanted].test(found.title)) ||
      sentences.some((sentence) => !isQuestion(sentence) && GIVES[wanted].test(sentence));
    // What is said afterwards is of another time.
    const isLater = span !== undefined && (passage.at ?? 0) >= span.to;
    const worth =
      coverage +
      (wanted ? (gives ? 0.08 : -0.1) : 0) +
      0.12 * Math.max(...bySentence) +
      (isLater ? -0.2 : 0) +
      (isReply ? 0.15 : 0) +
      (passage.onlyAsks ? -0.5 : passage.isRequest ? -0.25 : 0) +
      (found.isLearned ? -0.08 : 0) +
      (found.isByAgent ? (wanted === 'reason' ? -0.1 : -0.04) : 0);
    const isSure = !isLater && coverage >= SURE && !isMissing && isExact && gives && !passage.onlyAsks;
    evidence.push({ passage, sentences, held: bySentence, coverage, gives, worth, isSure, isOther: isMissing });
  }
  return evidence.sort((a, b) => b.worth - a.worth);
}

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
    if (chosen.size === 3 || length() + sentences[at]!.length > room) break;
    chosen.add(at);
  }
  return [...chosen].sort((a, b) => a - b).flatMap((at, index, all) => (index > 0 && at - all[index - 1]! > 1 ? ['…', sentences[at]!] : sentences[at]!));
}
