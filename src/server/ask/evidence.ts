/** How well a text answers a question, by its words: for an answer that no model writes, and for saying when it is unsure. */
import { sentencesOf } from '../search/passages';
import type { Asked, Concept, Read, Wanted } from './asked';
import type { Found, Passage } from './found';
import { holds } from './held-words';
import { isQuestion } from './intent';
import { NUMBERS, wantedBy } from './read-question';
import { DAY_MS } from './time-span';

const MONTH =
  'jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sep(?:t(?:ember)?)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?';

const GIVES: Record<Wanted, RegExp> = {
  presence:
    /\b(?:off|away|back|out|gone|holidays?|vacation|sick|ill|home|remote(?:ly)?|here|there|leave|travel\p{L}*|office)\b|\b(?:from|in|at|to) (?!(?:Jan|Feb|Mar|Apr|May|Jun|Jul|Aug|Sep|Oct|Nov|Dec|Mon|Tue|Wed|Thu|Fri|Sat|Sun))\p{Lu}/u,
  time: new RegExp(
    `\\d{1,2}(?::\\d\\d|st|nd|rd|th| ?[ap]m|\\.\\d{1,2}\\.)|\\b(?:(?:at|until|till|from|since|by|to|before|after|around) (?:\\d|${NUMBERS.slice(1).join('|')})|\\d+ (?:${MONTH})|(?:${MONTH}) \\d|(?:mon|tues|wednes|thurs|fri|satur|sun)days?|today|tomorrow|tonight|yesterday|noon|midnight|every|each|daily|nightly|weekly|monthly|yearly|week(?:s|end)?|months?|quarter|at (?:one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve)|year|morning|evening|afternoon|christmas|${MONTH.replace('|may', '')})\\b`,
    'i',
  ),
  number: new RegExp(
    `\\d|\\b(?:${NUMBERS.join('|')}|half|twice|once|an? (?:second|minute|hour|day|week|month|quarter|year|night)|dozen|hundred|thousand|million|no limit|unlimited|none|free|forty|thirty|twenty|fifty|sixty|seventy|eighty|ninety|fifteen)\\b`,
    'i',
  ),
  person:
    /(?:^|[^\p{L}])(?:I|I['’](?:m|ll|ve|d)|me|my|we)(?![\p{L}])|(?<=[\p{Ll},;:’'] )\p{Lu}\p{Ll}+|^\p{Lu}\p{Ll}+ (?:is|has|was|will|does|takes|goes|can|and|owns|looks|keeps|handles|runs|and)\b/u,
  place: /\b(?:in|at|on|under|behind|to|from|near|next to|inside|onto|into|over)\b|https?:|\//i,
  reason:
    /\b(?:because|since|so that|reasons?|due to|otherwise|too|to avoid|therefore|thus|cause[ds]?|com(?:es?|ing) from|came from|in order to|thanks to|rather|instead|less|fewer|cheaper|better|worse|lost|went down|broke|couldn['’]t|can['’]t|doesn['’]t|didn['’]t|kept|made)\b|, (?:so|as)\b/i,
};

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
const MIN_READ = 0.25;

const withoutBlockMarks = (line: string) => line.replace(/^(?:(?:#{1,6}|[-*+]|\d+[.)]) +|> *)+/, '');

const sentencesIn = (text: string): string[] =>
  sentencesOf(text.replace(/^ *(?:```|~~~).*$/gm, ''))
    .map(withoutBlockMarks)
    .filter((sentence) => /[\p{L}\p{N}]/u.test(sentence) && !/^\d+[.)]$/.test(sentence));

/** What each passage of a source says to the question, the best first. */
export function evidenceIn(asked: Asked, found: Found): Evidence[] {
  const { concepts, wanted, span, read } = asked;
  const total = concepts.reduce((sum, { weight }) => sum + weight, 0);
  const heavy = concepts.reduce((sum, { weight, isLight }) => sum + (isLight ? 0 : weight), 0);
  // Why an issue failed or was dropped is what its outcome tells, and its state needn't be said there.
  const state = found.kind === 'issue' && wanted === 'reason' ? found.subtitle.split(' · ')[0]! : '';
  const title = found.kind === 'room' ? undefined : read(`${found.title} ${found.sort ?? state}`);
  const asksOutcome = concepts.some((concept) => !concept.isLight && holds(concept, read(state)) > 0);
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
    // How much of what matters is said in the question's own words.
    let exact = 0;
    for (const [concept, worth] of worthOf) {
      const isOfAnother = concept.of && worth > 0 && worthOf.get(concept.of)! === 0;
      held += concept.weight * (isOfAnother ? 0.3 * worth : worth);
      if (!concept.isLight && worth >= ANSWERED * 0.85) exact += concept.weight;
      if (isOfAnother || (concept.isName && worth < 0.5)) isMissing = true;
    }
    const coverage = total > 0 ? held / total : 0;
    const isExact = exact >= (wanted === 'reason' ? 0.99 : 0.5) * heavy;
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
      wantedBy(before.text) === wanted;
    const gives =
      !wanted ||
      isReply ||
      (asksOutcome && !passage.personId) ||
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
    // Of somebody's many words, those are meant that hold what else is asked.
    const isAnyOfTheirs =
      wanted !== 'presence' &&
      concepts.length > 1 &&
      concepts.every((concept) => concept.personId || (concept.isLight && worthOf.get(concept)! < 0.5));
    const isSure =
      !isAnyOfTheirs && !isLater && coverage >= SURE && !isMissing && isExact && gives && !passage.onlyAsks;
    evidence.push({ passage, sentences, held: bySentence, coverage, gives, worth, isSure, isOther: isMissing });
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
  return [...chosen]
    .sort((a, b) => a - b)
    .flatMap((at, index, all) => (index > 0 && at - all[index - 1]! > 1 ? ['…', sentences[at]!] : sentences[at]!));
}
