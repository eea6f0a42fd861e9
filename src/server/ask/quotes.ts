/** The answer without a model: the sources' own sentences, with who and when. */
import { clip, sentencesOf } from '../search/passages';
import { heldWeight } from '../search/question';
import { dayOf } from '../search/words';
import { type Found, MIN_BEST_SCORE, type Passage } from './found';
import { grouped } from './grouped';
import { type Intent, isQuestion } from './intent';
import type { Retrieved } from './retrieve';
import { NOTHING_WAITS, WAITING } from './steps/needs-you';

const MAX_QUOTES = 4;
const MAX_SENTENCE = 400;
/** Of the best source's score: what is far behind it is shown among the sources, and not quoted. */
const NEAR_BEST = 0.55;
const REASON = /\b(?:because|since|so that|reason|due to|otherwise)\b/i;

/** Somebody's words stay words: no citation, picture or tag, and of a link its text. Their inline code stays code. */
const asWords = (text: string): string =>
  text.replace(/(?<!`)`[^`]+`(?!`)|(?<!!)\[([^\]\n]*)\]\([^()\s]+\)|[\\`[\]<]|~(?=~)/g, (found, label?: string) => {
    if (label !== undefined) return asWords(label);
    return found.length > 1 ? found : `\\${found}`;
  });

const withoutBlockMarks = (line: string) => line.replace(/^(?:(?:#{1,6}|[-*+]|\d+[.)]) +|> *)+/, '');

interface Choice {
  passage: Passage;
  sentences: string[];
  /** What each of them holds of the question. */
  held: number[];
  worth: number;
}

/**
 * The passage that tells most, and the next one if that is about the question too. What follows a question is worth as
 * much as that, since it may be the answer.
 */
function bestChoices({ passages, weights, kind }: Found): Choice[] {
  let asked = 0;
  const choices = passages
    .map((passage): Choice => {
      const sentences = sentencesOf(passage.text.replace(/^ *(?:```|~~~).*$/gm, ''))
        .map(withoutBlockMarks)
        .filter((sentence) => /[\p{L}\p{N}]/u.test(sentence) && !/^\d+[.)]$/.test(sentence));
      const held = sentences.map((each) => (weights ? heldWeight(weights, each) / (isQuestion(each) ? 2 : 1) : 0));
      const own = Math.max(0, ...held);
      const worth = passage.onlyAsks ? own : Math.max(own, asked);
      asked = passage.onlyAsks ? 2 * own : 0;
      return { passage, sentences, held, worth };
    })
    .filter(({ sentences }) => sentences.length > 0);
  const [best] = choices.toSorted((a, b) => b.worth - a.worth);
  // Other sources may have been found by their titles, a message only by its neighbour.
  if (!best || (kind === 'room' && weights && best.worth === 0)) return [];
  const next = choices[choices.indexOf(best) + 1];
  return next && next.worth > 0 && !next.passage.onlyAsks ? [best, next] : [best];
}

/** The heaviest sentence. Of two, the other is the reason that was asked for, the next heaviest, or the one that follows. */
function bestSentences({ sentences, held }: Choice, { asksWhy }: Intent, count: 1 | 2): string {
  const [first = 0, second] = [...sentences.keys()].filter((at) => held[at]! > 0).sort((a, b) => held[b]! - held[a]!);
  const reason = asksWhy ? sentences.findIndex((sentence, at) => at !== first && REASON.test(sentence)) : -1;
  const other = reason >= 0 ? reason : (second ?? first + 1);
  const isAlone = (count === 1 && reason < 0) || !sentences[other] || isQuestion(sentences[other]);
  return (isAlone ? [first] : [Math.min(first, other), Math.max(first, other)])
    .map((at) => clip(sentences[at]!, MAX_SENTENCE))
    .join(Math.abs(first - other) > 1 ? ' … ' : ' ');
}

function itemOf({ kind, title, subtitle, passages }: Found, n: number): string {
  const text =
    kind === 'person'
      ? `**${asWords(title)}**: ${asWords(passages[0]!.text)}`
      : `${asWords(title)} (${asWords(subtitle)})`;
  return `- ${text} [${n}]`;
}

/** The title too, where that holds more of the question than the words do: it may be the answer. */
function withTitle({ kind, title, weights }: Found, { held }: Choice, words: string): string {
  const tells = kind !== 'room' && weights && heldWeight(weights, title) > Math.max(...held);
  return tells && !words.toLowerCase().includes(title.toLowerCase()) ? `${title}: ${words}` : words;
}

const letters = (text: string) => text.replace(/[^\p{L}\p{N}]+/gu, '');

/** The message that the asked-about text was taken from tells nothing new. */
function withoutEcho(found: Found, pinned: Found | undefined): Found {
  const asked = letters(pinned?.passages[0]?.text ?? '');
  if (found.kind !== 'room' || !asked) return found;
  return { ...found, passages: found.passages.filter(({ text }) => !letters(text).includes(asked)) };
}

export function quotedAnswer({ found, pinned }: Retrieved, intent: Intent): string {
  const numbered = found.map((each, index) => ({ each, n: index + 1 }));
  const listed = grouped(
    numbered.filter(({ each }) => each.heading),
    ({ each }) => each.heading,
  );
  const lists = listed.map(
    ([heading, items]) => `${heading}:\n\n${items.map(({ each, n }) => itemOf(each, n)).join('\n')}`,
  );

  const texts = numbered
    .filter(({ each }) => !each.heading && each !== pinned)
    .map(({ each, n }) => ({ each: withoutEcho(each, pinned), n }))
    .filter(({ each }) => each.passages.length > 0);
  const least = Math.max(MIN_BEST_SCORE, ...texts.map(({ each }) => NEAR_BEST * each.score));
  const quoted: string[] = [];

  function quotesOf({ each, n }: (typeof numbered)[number], choices = bestChoices(each)): string {
    const quotes = choices.flatMap((choice, place) => {
      const words = bestSentences(choice, intent, choices.length > 1 ? 1 : 2);
      if (quoted.some((earlier) => earlier.includes(words))) return [];
      quoted.push(words);
      const { who, at } = choice.passage;
      const by = [who, at && dayOf(at)].filter(Boolean).join(', ') || each.title;
      const text = place === 0 ? withTitle(each, choice, words) : words;
      return `> ${asWords(text)}\n>\n> — ${asWords(by)} [${n}]`;
    });
    return quotes.join('\n\n');
  }

  const quotes = texts.flatMap((text) => (text.each.score >= least && quotesOf(text)) || []).slice(0, MAX_QUOTES);
  const isFree = intent.asksNeeds && found.every(({ heading }) => heading !== WAITING);
  if (quotes.length + lists.length > 0) return [...lists, ...quotes, ...(isFree ? [NOTHING_WAITS] : [])].join('\n\n');

  // Only the text that was asked about is left, or hits that hold none of the words themselves.
  const first = numbered[0]!;
  const lead = first.each === pinned ? 'I found nothing else about this.' : 'This is the nearest that I found.';
  const quote = quotesOf(first, bestChoices({ ...first.each, weights: undefined }));
  return quote ? `${lead}\n\n${quote}` : `${lead} [${first.n}]`;
}
