/** What was found, as an answer shows it: the sources, and without a model their own words, with who and when. */
import type { AskSource } from '../../common/ask';
import { grouped } from '../core/grouped';
import { bestPassage, clip } from '../search/passages';
import { dayOf, wordsOf } from '../search/words';
import type { Found, Search } from './found';
import { isFrom, missingIn, type Retrieved } from './retrieve';
import { STATES } from './states';
import { nameOfSpan } from './time-span';

const MAX = { quotes: 3, quote: 320, above: 100, snippet: 900, title: 200, words: 320, missing: 3 };
/** Of the best one's score, what others must have to be quoted beside it. What is newer may have changed it. */
const BESIDE = { older: 0.7, newer: 0.4 };

function snippetOf({ text, by, above, heading }: Found, { weights }: Retrieved): string {
  const cut = (its: string) => (heading ? its : bestPassage(weights, its, MAX.snippet));
  return above ? `${above.by}: ${cut(above.text)}\n${by}: ${cut(text)}` : cut(text);
}

const quoted = ({ text }: Found, { weights }: Retrieved) => bestPassage(weights, text, MAX.quote);

/** A session opens where it was said, and the page lights up the words. */
function hrefOf(found: Found, retrieved: Retrieved): string | null {
  if (found.kind !== 'room' || !found.href?.includes('?message=')) return found.href;
  const words = quoted(found, retrieved)
    .replace(/^… | …$/g, '')
    .replace(/\s+/g, ' ');
  return `${found.href}&${new URLSearchParams({ words: clip(words, MAX.words) })}`;
}

export const sourcesOf = (retrieved: Retrieved): AskSource[] =>
  retrieved.found.map((found, index) => {
    const { kind, id, title, subtitle, at, score } = found;
    const [snippet, href] = [snippetOf(found, retrieved), hrefOf(found, retrieved)];
    return { n: index + 1, kind, id, title: clip(title, MAX.title), subtitle, snippet, href, at, score, used: false };
  });

/** Somebody's words stay words: no citation, picture or tag, and of a link its text. Their inline code stays code. */
const asWords = (text: string): string =>
  text.replace(/(?<!`)`[^`]+`(?!`)|(?<!!)\[([^\]\n]*)\]\([^()\s]+\)|[\\`[\]<]|~(?=~)/g, (found, label?: string) => {
    if (label !== undefined) return asWords(label);
    return found.length > 1 ? found : `\\${found}`;
  });

/** Undefined when nothing was found. */
export function quotedAnswer(retrieved: Retrieved, { question, clock }: Search, pinned?: Found): string | undefined {
  const { found, note } = retrieved;
  const numbered = found.map((each, index) => ({ each, n: index + 1 }));
  const lists = grouped(
    numbered.filter(({ each }) => each.heading),
    ({ each }) => each.heading,
  ).map(([heading, items]) => {
    const lines = items.map(({ each: { title, subtitle }, n }) => `- ${asWords(title)} (${asWords(subtitle)}) [${n}]`);
    return `${heading}:\n\n${lines.join('\n')}`;
  });

  const texts = numbered.filter(({ each }) => !each.heading && each !== pinned);
  const best = texts[0]?.each;
  const chosen = texts
    .filter(({ each: { at, score } }) => {
      const isNewer = (at ?? 0) > (best!.at ?? 0);
      return score >= BESIDE[isNewer ? 'newer' : 'older'] * best!.score;
    })
    .slice(0, MAX.quotes);
  const quotes = chosen.map(({ each, n }) => {
    const words = quoted(each, retrieved).replace(/\s*\n\s*/g, ' ');
    const title = each.kind !== 'room' && !words.toLowerCase().includes(each.title.toLowerCase()) && `${each.title}: `;
    const by = [
      each.by,
      each.at && dayOf(each.at, clock.zone),
      each.above && `on ${each.above.by}’s “${clip(each.above.text.replace(/\s+/g, ' '), MAX.above)}”`,
      each.isUndone && STATES.undone,
    ];
    return `> ${asWords(`${title || ''}${words}`)}\n>\n> — ${asWords(by.filter(Boolean).join(', '))} [${n}]`;
  });
  if (quotes.length === 0) {
    const itself =
      pinned &&
      `I found nothing else about this.\n\n> ${asWords(clip(pinned.text.replace(/\s+/g, ' '), MAX.quote))}\n>\n> — ${asWords(pinned.title)} [1]`;
    const told = [note, ...lists, itself].filter(Boolean);
    return told.length > 0 && found.length > 0 ? told.join('\n\n') : undefined;
  }

  const quotedTexts = chosen.map(({ each }) => each);
  const ofTime = new Set(wordsOf(question.time?.words ?? ''));
  const missing = missingIn(
    quotedTexts,
    question.words.filter((word) => !ofTime.has(word)),
  );
  const names = new Intl.ListFormat('en-GB', { type: 'disjunction' }).format(
    missing.slice(0, MAX.missing).map((word) => `“${word}”`),
  );
  const isOfOtherTime = !quotedTexts.some((each) => isFrom(question, each));
  const lead = [
    missing.length > 0 && `I found nothing with ${names}.`,
    isOfOtherTime && `Nothing of it was written ${nameOfSpan(question.time!, clock)}.`,
    'This comes nearest:',
  ];
  return [lead.filter(Boolean).join(' '), ...quotes].join('\n\n');
}
