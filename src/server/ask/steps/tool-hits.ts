import { isObject } from '../../../common/json-record';
import type { ToolResult } from '../../agent-tools/hub';
import { isWebAddress } from '../found';

export interface ToolHit {
  title: string;
  text: string;
  href: string | null;
}

type Fields = Record<string, unknown>;

const textIn = (record: Fields, ...names: string[]) =>
  names.map((name) => record[name]).find((value): value is string => typeof value === 'string' && value.trim() !== '');

const MAX_DEPTH = 3;

/** The records with a title or a text, in whichever list of the answer they stand. */
function hitsInJson(value: unknown, depth = 0): ToolHit[] {
  if (!isObject(value) || depth > MAX_DEPTH) return [];
  const title = textIn(value, 'title', 'name', 'subject', 'summary');
  const text = textIn(value, 'description', 'body', 'text', 'content', 'snippet', 'highlight', 'excerpt') ?? title;
  const below = () => Object.values(value).flatMap((each) => hitsInJson(each, depth + 1));
  if (!text) return below();
  const href = [value.html_url, value.url, value.permalink, value.link].find(isWebAddress) ?? null;
  return [{ title: title ?? text, text, href }];
}

/** A hit begins at each heading, or without headings at each paragraph. */
const hitsInText = (text: string): ToolHit[] =>
  text
    .split(/^#/m.test(text) ? /\n(?=#)/ : /\n[ \t]*\n/)
    .map((block) => block.trim())
    // "No results for …" holds every word of the question.
    .filter(
      (block) =>
        block && !/^\W*(?:no (?:\w+ )?(?:results?|match|issues|found)|nothing|found 0|search results)/i.test(block),
    )
    .map((block) => ({
      title: block.split('\n', 1)[0]!,
      text: block,
      href: [/https?:\/\/[^\s<>"')\]]*[\w/]/.exec(block)?.[0]].find(isWebAddress) ?? null,
    }));

/** What a search tool found. Each vendor answers in a form of its own. */
export const hitsIn = ({ content }: ToolResult): ToolHit[] =>
  content.flatMap((part) => {
    if (part.type !== 'text') return [];
    try {
      return hitsInJson(JSON.parse(part.text));
    } catch {
      return hitsInText(part.text);
    }
  });
