import { beginning } from '../../common/shorten';
import { heldWeight, type Question } from './question';

/** Sentences and lines, without the blanks around them. */
export const sentencesOf = (text: string): string[] =>
  text
    .split(/\n|(?<=[.!?])\s|(?<=[。！？])/)
    .map((sentence) => sentence.trim())
    .filter(Boolean);

/** At most that long, with a mark where it was cut. */
export const clip = (text: string, length: number): string =>
  text.length > length ? `${beginning(text, Math.max(0, length - 1)).trimEnd()}…` : text;

/** The text if it fits, else the run of its sentences that fits and holds most of the question. */
export function bestPassage(question: Pick<Question, 'terms'>, text: string, length: number): string {
  if (text.length <= length) return text;
  const room = Math.max(1, length - '… '.length - ' …'.length);
  // A sentence that is too long by itself counts as several.
  const pieces = new RegExp(`\\S(?:.{0,${room - 1}}(?!\\S)|.{0,${room - 1}})`, 'gs');
  const sentences = sentencesOf(text).flatMap((sentence) => sentence.match(pieces) ?? []);
  const weights = sentences.map((sentence) => heldWeight(question, sentence));
  let best = { from: 0, to: 0, weight: -1 };
  for (let from = 0; from < sentences.length; from++) {
    // It begins where something is found; with nothing found, at the start.
    if (from > 0 && weights[from] === 0) continue;
    let [to, used, weight] = [from, -1, 0];
    while (to < sentences.length && used + 1 + sentences[to]!.length <= room) {
      used += 1 + sentences[to]!.length;
      weight += weights[to++]!;
    }
    if (weight > best.weight) best = { from, to, weight };
  }
  const passage = sentences.slice(best.from, best.to).join(' ');
  return `${best.from > 0 ? '… ' : ''}${passage}${best.to < sentences.length ? ' …' : ''}`;
}
