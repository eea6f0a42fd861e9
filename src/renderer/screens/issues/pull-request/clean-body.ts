import { HTML_TAG } from '../../../../common/html-tag';

/** Anybody may comment on a public repository, so every pattern here takes time in proportion to the text. */

const FENCE = /^[ \t>]*(`{3,}(?=[^`\n]*$)|~{3,}).*[\s\S]*?(?:^[ \t>]*\1[`~]*[ \t]*$|(?![\s\S]))/;
const CODE_SPAN = /(?<![`\\])(?<ticks>`+)(?!`)(?:(?!\n[ \t]*\n)[\s\S])+?(?<!`)\k<ticks>(?!`)/;
/** Matched only to be passed over: a backtick inside it opens no code. */
const COMMENT = /<!--(?:(?!<!--)[\s\S])*?-->/;
const CODE_OR_COMMENT = new RegExp([FENCE, CODE_SPAN, COMMENT].map(({ source }) => source).join('|'), 'gm');

const DROPPED_ELEMENTS = ['script', 'style', 'svg', 'video', 'iframe', 'picture'];
/** Cursor's agents sign their texts with links that open them in its own products. */
const VENDOR_DOMAIN = 'cursor.com';

/** Replaces up to the last `closer` only: past it, each opener would search the rest of the text in vain. */
function replaceClosed(text: string, closer: RegExp, pattern: RegExp, by: (match: string) => string = () => '') {
  const last = [...text.matchAll(closer)].at(-1);
  const end = last ? last.index + last[0].length : 0;
  return text.slice(0, end).replace(pattern, by) + text.slice(end);
}

function withoutMarkup(prose: string): string {
  let text = replaceClosed(prose, /-->/g, /<!--[\s\S]*?-->/g);
  for (const name of DROPPED_ELEMENTS) {
    text = replaceClosed(text, new RegExp(`</${name}>`, 'gi'), new RegExp(`<${name}\\b[\\s\\S]*?</${name}>`, 'gi'));
  }
  text = text.replace(/<br\s*\/?>|<\/(?:p|div|li|tr|h[1-6])>/gi, '\n');
  text = text.replace(HTML_TAG, '');
  text = replaceClosed(text, /\)/g, /!\[[^[\]]*\]\([^)]*\)/g);
  return replaceClosed(text, /\)/g, /\[[^[\]]*\]\(https?:\/\/[^)]*\)/gi, (link) =>
    link.slice(link.indexOf('](')).toLowerCase().includes(VENDOR_DOMAIN) ? '' : link,
  );
}

/** A text from GitHub without its HTML, pictures and spare white space. Fences and code spans stay as written. */
export function cleanBody(body: string | null | undefined): string {
  const code: string[] = [];
  // Each piece of code waits outside, behind its number between two characters of private use.
  const prose = (body ?? '')
    .replace(/\r\n/g, '\n')
    .replace(/\uE000/g, '')
    .replace(CODE_OR_COMMENT, (match) => (match.startsWith('<') ? match : `\uE000${code.push(match) - 1}\uE000`));
  return withoutMarkup(prose)
    .replace(/(?<![ \t])[ \t]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .replace(/[ \t]{2,}/g, ' ')
    .trim()
    .replace(/\uE000(\d+)\uE000/g, (_, index) => code[Number(index)] ?? '');
}
