import { beginning, cut } from '../../common/shorten';
import { markdownToHtml } from '../docs/page/markdown-to-html';
import { escapeSlack } from '../slack/post';

/** Slack cuts longer messages off without a sign. Some is left for what stands around the text. */
const MAX_TEXT = 39_000;
const MAX_MARKDOWN = 100_000;
/** Each level may repeat its signs on every line of the text. */
const MAX_DEPTH = 30;
/** Wider tables wrap in Slack’s window, where nobody can tell the columns any more. */
const MAX_TABLE_WIDTH = 80;

/** Around a format, until it is known what stands beside it; and a line end of code, which stays as it is. */
const [OPEN, CLOSE, CODE_LINE] = ['\ue000', '\ue001', '\ue002'];
const FORMAT = new RegExp(`${OPEN}[*_~\`]|[*_~\`]${CLOSE}`, 'g');

/** Slack takes a sign right there for no format, unless something invisible stands between them. */
const BESIDE_LETTER = new RegExp(`(?<=[\\p{L}\\p{N}])${OPEN}|${CLOSE}(?=[\\p{L}\\p{N}])`, 'gu');

const format = (sign: string, text: string) => (text.trim() ? OPEN + sign + text.trim() + sign + CLOSE : text);
/** Nobody needs more than one empty line. */
const tidy = (text: string) =>
  text
    .replace(/(?<! ) +\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
const block = (text: string) => `\n\n${tidy(text)}\n\n`;
/** As Slack shows what can’t hold formats or links. */
const plain = (text: string) => text.replace(FORMAT, '').replace(/<(?:[^<>|]*\|)?([^<>]*)>/g, '$1');
const codeBlock = (text: string) =>
  block(`\`\`\`\n${text.replaceAll('```', '``\u200b`').replace(/\n$/, '')}\n\`\`\``.replaceAll('\n', CODE_LINE));

function link(address: string | undefined, text: string): string {
  if (!address || !/^(?:https?:\/\/|mailto:)/i.test(address)) return text;
  const words = plain(text).trim();
  return `<${address.replaceAll('|', '%7C')}${words && words !== address ? `|${words}` : ''}>`;
}

const bold = (text: string) => format('*', text.replace(new RegExp(`${OPEN}\\*|\\*${CLOSE}`, 'g'), ''));

/** In columns, or line by line with the names of the columns where these would be too wide. */
function table(rows: string[][]): string {
  const widthOf = (cell: string) => cell.replace(/&\w+;/g, '&').length;
  const cells = rows.map((row) => row.map(plain));
  const widths = cells[0]!.map((_, column) => Math.max(...cells.map((row) => widthOf(row[column] ?? ''))));
  if (widths.reduce((sum, width) => sum + width + 2, 0) <= MAX_TABLE_WIDTH) {
    const lineOf = (row: string[]) => row.map((cell, at) => cell + ' '.repeat(widths[at]! - widthOf(cell))).join('  ');
    return codeBlock(cells.map((row) => lineOf(row).trimEnd()).join('\n'));
  }
  const [names = [], ...others] = rows;
  const told = (cell: string, at: number) => (cell && names[at] ? `${bold(names[at])}: ${cell}` : cell);
  return block(others.map((row) => `• ${row.map(told).filter(Boolean).join(', ')}`).join('\n'));
}

interface Element {
  name: string;
  attributes: string;
  /** In pieces: to look at the end of a long text that still grows, all of it would be copied each time. */
  pieces: string[];
  rows: string[][];
  count: number;
}

const attribute = ({ attributes }: Element, name: string) => new RegExp(`${name}="([^"]*)"`).exec(attributes)?.[1];

function writeInto({ pieces }: Element, text: string): void {
  if (text) pieces.push(text);
}

/** Writes an element that is complete into the one around it. */
function close(element: Element, parent: Element): void {
  const { name } = element;
  const text = element.pieces.join('');
  const write = (written: string) => writeInto(parent, written);
  if (/^h\d$/.test(name)) write(block(bold(text)));
  else if (name === 'strong') write(bold(text));
  else if (name === 'em') write(format('_', text));
  else if (name === 'del') write(format('~', text));
  else if (name === 'code') write(parent.name === 'pre' || text.includes('`') ? text : format('`', text));
  else if (name === 'pre') write(codeBlock(text));
  else if (name === 'a') write(link(attribute(element, 'href'), text));
  else if (name === 'blockquote') write(block(tidy(text).replace(/^(?!> )/gm, '> ')));
  else if (name === 'li') {
    const sign = parent.name === 'ol' ? `${parent.count++}. ` : /^\s*[☐☑]/.test(text) ? '' : '• ';
    write(`\n${sign}${tidy(text).replace(/\n+/g, '\n    ')}`);
  }
  // A footnote's number is none of the text.
  else if (name === 'sup') write(`[${text}]`);
  else if (name === 'th' || name === 'td') parent.rows[0]!.push(text.replace(/\s+/g, ' ').trim());
  else if (/^(?:tr|thead|tbody)$/.test(name)) parent.rows.push(...element.rows);
  else if (name === 'table') write(table(element.rows));
  else if (/^(?:p|ul|ol|section)$/.test(name)) write(block(text));
  else write(text);
}

/** What has no end tag. */
function single(element: Element): string | undefined {
  if (element.name === 'br') return '\n';
  if (element.name === 'hr') return block('———');
  if (element.name === 'input') return attribute(element, 'checked') === undefined ? '☐' : '☑';
  if (element.name === 'img') return link(attribute(element, 'src'), attribute(element, 'alt') || 'Image');
  return undefined;
}

/** Of the line ends in a text only those of its blocks and breaks count. */
const onLine = (token: string, before: string) =>
  token.replace(/\s+/g, ' ').replace(/^ /, before.endsWith('\n') ? '' : ' ');

/** The parser's HTML is well-formed, and escapes the same signs as Slack wants: no words can call a channel. */
function fromHtml(html: string): string | null {
  const element = (name: string, attributes = ''): Element => {
    const count = Number(/start="(\d+)"/.exec(attributes)?.[1] ?? 1);
    return { name, attributes, pieces: [], rows: name === 'tr' ? [[]] : [], count };
  };
  const open = [element('')];
  for (const [token, isEnd, name, attributes] of html.matchAll(/<(\/?)(\w+)([^<>]*)>|[^<]+/g)) {
    const inner = open.at(-1)!;
    if (!name) {
      const isCode = open.some((each) => each.name === 'pre');
      writeInto(inner, isCode ? token : onLine(token, inner.pieces.at(-1) ?? ''));
    } else if (isEnd) close(open.pop()!, open.at(-1)!);
    else {
      const begun = element(name, attributes);
      const whole = single(begun);
      if (whole === undefined) open.push(begun);
      else writeInto(inner, whole);
    }
    if (open.length > MAX_DEPTH) return null;
  }
  return tidy(open[0]!.pieces.join(''))
    .replace(BESIDE_LETTER, '\u200b')
    .replace(/[\ue000\ue001]/g, '')
    .replaceAll(CODE_LINE, '\n')
    .replaceAll('&quot;', '"');
}

/** Markdown in Slack’s own format, or as it stands where it ties up the parser. */
export async function slackText(markdown: string): Promise<string> {
  const text = cut(markdown, MAX_MARKDOWN);
  const html = await markdownToHtml(text);
  return (html && fromHtml(html)) ?? escapeSlack(text);
}

/** At most what Slack shows of a text in its format, without half a link or sign at its end. */
export function cutForSlack(text: string, max = MAX_TEXT): string {
  if (text.length <= max) return text;
  const start = beginning(text, max - 5).replace(/(?:<[^<>]*|&\w*)$/, '');
  const isInCode = start.split('```').length % 2 === 0;
  return `${start}…${isInCode ? '\n```' : ''}`;
}
