/** The answer without a model: the sources' own sentences, with who and when. */
import { clip, sentencesOf } from '../search/passages';
import { heldWeight } from '../search/question';
import { dayOf } from '../search/words';
import type { Found, Passage } from './found';
import { grouped } from './grouped';
import { type Intent, isQuestion } from './intent';
import type { Retrieved } from './retrieve';

const MAX_QUOTES = 4;
const MAX_SENTENCE = 400;
/** Of the best source's score: what is far behind it is shown among the sources, and not quoted. */
const NEAR_BEST = 0.6;
const REASON = /\b(?:because|since|so that|reason|due to|otherwise)\b/i;

/** Somebody's words stay words: no citation, link, picture or tag. Their inline code stays code. */
const asWords = (text: string) =>
  text.replace(/(?<!`)`[^`]+`(?!`)|[\\`[\]<]|~(?=~)/g, (found) => (found.length > 1 ? found : `\\${found}`));

const withoutBlockMarks = (line: string) => line.replace(/^(?:(?:#{1,6}|[-*+]|\d+[.)]) +|> *)+/, '');

interface Choice {
  passage: Passage;
  sentences: string[];
  /** What each of them holds of the question. */
  held: number[];
  worth: number;
}

/** The passage that tells most. What follows a question is worth as much as that, since it may be the answer. */
function bestChoice({ passages, weights, kind }: Found): Choice | undefined {
  let asked = 0;
  const choices = passages.map((passage): Choice => {
    const sentences = sentencesOf(passage.text.replace(/^ *(?:```|~~~).*$/gm, ''))
      .map(withoutBlockMarks)
      .filter((sentence) => /[\p{L}\p{N}]/u.test(sentence) && !/^\d+[.)]$/.test(sentence));
    const held = sentences.map((each) => (weights ? heldWeight(weights, each) / (isQuestion(each) ? 2 : 1) : 0));
    const own = Math.max(0, ...held);
    const worth = passage.onlyAsks ? own : Math.max(own, asked);
    asked = passage.onlyAsks ? 2 * own : 0;
    return { passage, sentences, held, worth };
  });
  const best = choices.filter(({ sentences }) => sentences.length > 0).sort((a, b) => b.worth - a.worth)[0];
  // Other sources may have been found by their titles, a message only by its neighbour.
  return kind === 'room' && weights && best?.worth === 0 ? undefined : best;
}

/** The heaviest sentence, and with it the reason that was asked for, the next heaviest, or the one that follows. */
function bestSentences({ sentences, held }: Choice, { asksWhy }: Intent): string {
  const [first = 0, second] = [...sentences.keys()].filter((at) => held[at]! > 0).sort((a, b) => held[b]! - held[a]!);
  const reason = asksWhy ? sentences.findIndex((sentence, at) => at !== first && REASON.test(sentence)) : -1;
  const other = reason >= 0 ? reason : (second ?? first + 1);
  return [Math.min(first, other), Math.max(first, other)]
    .flatMap((at) => (sentences[at] ? clip(sentences[at], MAX_SENTENCE) : []))
    .join(Math.abs(first - other) > 1 ? ' … ' : ' ');
}

function itemOf({ kind, title, subtitle, passages }: Found, n: number): string {
  const text =
    kind === 'person'
      ? `**${asWords(title)}**: ${asWords(passages[0]!.text)}`
      : `${asWords(title)} (${asWords(subtitle)})`;
  return `- ${text} [${n}]`;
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

  const texts = numbered.filter(({ each }) => !each.heading && each !== pinned);
  const least = NEAR_BEST * Math.max(...texts.map(({ each }) => each.score));
  const quoted: string[] = [];
  const quotes: string[] = [];
  function quote({ each, n }: (typeof numbered)[number], choice = bestChoice(each)): void {
    const words = choice && bestSentences(choice, intent);
    if (!words || quotes.length === MAX_QUOTES || quoted.some((earlier) => earlier.includes(words))) return;
    const { who, at } = choice.passage;
    const by = [who, at && dayOf(at)].filter(Boolean).join(', ') || each.title;
    quoted.push(words);
    quotes.push(`> ${asWords(words)}\n>\n> — ${asWords(by)} [${n}]`);
  }
  for (const text of texts) if (text.each.score >= least) quote(text);
  if (quotes.length + lists.length > 0) return [...lists, ...quotes].join('\n\n');

  // Only the text that was asked about is left, or hits that hold none of the words themselves.
  const first = texts[0] ?? numbered[0]!;
  quote(first, bestChoice({ ...first.each, weights: undefined }));
  const lead = first.each === pinned ? 'I found nothing else about this.' : 'This is the nearest that I found.';
  return [quotes.length > 0 ? lead : `${lead} [${first.n}]`, ...quotes].join('\n\n');
}
