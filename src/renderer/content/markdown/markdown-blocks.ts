import { cutLongTable, isTableHead, type LongTable } from './long-tables';

/** A piece of a message that is parsed for itself. Fenced code needs no parser, and a long table comes in pieces. */
export type Block = { start: number } & (
  | { kind: 'text'; source: string }
  | { kind: 'code'; language: string; text: string }
  | ({ kind: 'table' } & LongTable)
);

interface Group {
  start: number;
  blocks: Block[];
  /** The link targets and footnotes that are defined here and may be named elsewhere. */
  definitions: string;
}

export interface MarkdownBlocks {
  content: string;
  groups: Group[];
  definitions: string;
}

/**
 * At most so many blocks are drawn by one component: a long message that grows costs no more than a short one. Each section
 * begins another, so that an edit of one leaves the rest as it is.
 */
const GROUP_SIZE = 16;
const HEADING = /^#{1,6}\s/;

const FENCE = /(`{3,})([^`\n]*)$|(~{3,})(.*)$/my;
/**
 * A longer text is cut between its lines, and a longer list between its items, unless they are all numbered 1 and count
 * on the list to number them.
 */
const LONG_TEXT = 4000;
const NEXT_ITEM = /^(?:[-+*]|(?!1[.)])\d{1,9}[.)])\s/;
const LIST_ITEM = /^ {0,3}(?:[-+*]|\d{1,9}[.)])(?:\s|$)/;
const NESTED_FENCE = /^(?:[ \t]|(?:[-+*]|\d{1,9}[.)])[ \t])+(`{3,}(?=[^`]*$)|~{3,})/;
/** Alone on its line, a tag would make plain text of the lines after it. */
const MEDIA_LINE = /^ {0,3}(?:<img\b[^>]*>|<video\b.*<\/video\s*>)\s*$/i;
/** What may take the lines after it into itself. */
const TAKES_LINES = /^\s*[<>]|^(?: {4}|\t)/;
const DEFINITION = /^ {0,3}(\[\^?[^\]\n]+\]):/;

/** The line that starts at `at`, without its break. */
function lineAt(content: string, at: number): string {
  const end = content.indexOf('\n', at);
  return end < 0 ? content.slice(at) : content.slice(at, end);
}

/** The language that a fence names, as the class of a code element would carry it. */
export const fenceLanguage = (info: string): string => /^\s*([\w-]+)/.exec(info)?.[1]?.toLowerCase() ?? '';

function codeBlock(content: string, start: number, fence: string, info: string): { block: Block; end: number } {
  const first = start + lineAt(content, start).length + 1;
  const closing = new RegExp(`^ {0,3}${fence[0]}{${fence.length},}[ \\t]*\\r?$`, 'gm');
  closing.lastIndex = first;
  const found = first <= content.length ? closing.exec(content) : null;
  const text = content.slice(first, found?.index).replace(/\r?\n$/, '');
  return {
    block: { kind: 'code', start, language: fenceLanguage(info), text },
    end: found ? found.index + found[0].length + 1 : content.length,
  };
}

/**
 * Where the text block that starts here ends: at fenced code, or at a blank line, unless what follows may belong to the
 * same list or to indented code. One block too many in one piece costs time; a wrong cut would change the text.
 */
function textEnd(content: string, start: number): number {
  let line = lineAt(content, start);
  let at = start + line.length + 1;
  if (MEDIA_LINE.test(line)) return at;
  // A comment may hold blank lines.
  const comment = /^ {0,3}<!--/.test(line) ? content.slice(start, start + LONG_TEXT).indexOf('-->') : -1;
  if (comment >= 0) return start + comment + lineAt(content, start + comment).length + 1;
  let list = LIST_ITEM.test(line);
  let fence = NESTED_FENCE.exec(line)?.[1];
  let blank = false;
  let isOpen = TAKES_LINES.test(line) || isTableHead(content, start);
  for (; at < content.length; at += line.length + 1) {
    line = lineAt(content, at);
    if (!line.trim()) {
      blank = true;
      continue;
    }
    const indented = /^\s/.test(line);
    if (fence && (indented || !list)) {
      const mark = line.trim();
      if (mark.startsWith(fence) && !mark.replaceAll(fence[0]!, '')) fence = undefined;
      continue;
    }
    FENCE.lastIndex = 0;
    if (FENCE.test(line) || (blank && !indented && !(list && LIST_ITEM.test(line)))) return at;
    const cuts = list ? NEXT_ITEM.test(line) : !indented && !/[|<>]/.test(line);
    if (cuts && at - start > LONG_TEXT) return at;
    if (!list && !isOpen && isTableHead(content, at)) return at;
    isOpen ||= TAKES_LINES.test(line);
    list ||= LIST_ITEM.test(line);
    fence = NESTED_FENCE.exec(line)?.[1];
    blank = false;
  }
  return content.length;
}

const eachDefinition = (text: string) => text.split(/\n(?= {0,3}\[[^\]\n]+\]:)/);
const labelOf = (definition: string) => DEFINITION.exec(definition)?.[1]?.toLowerCase();

/** An address and at most a title, each of which may stand on the next line. Anything more makes it a sentence. */
const LINK_DEFINITION =
  /^ {0,3}\[[^\]\n]+\]:[ \t]*(?:\r?\n[ \t]*)?(?:<[^<>\n]*>|[^\s<]\S*)(?:(?:[ \t]+|[ \t]*\r?\n[ \t]*)(?:"[^"\n]*"|'[^'\n]*'|\([^()\n]*\)))?[ \t]*\r?$/my;
const FOOTNOTE = /^ {0,3}\[\^[^\]\s]+\]:/;
/** What leaves no paragraph open at its end: a blank line, a heading, a rule. */
const ENDS_PARAGRAPH = /^ {0,3}(?:#{1,6}(?:\s.*)?|[-=*_]{3,})?\s*$/;

/** A footnote has no end of its own. A link's definition has, and can't interrupt a paragraph. */
function definitionsIn(source: string): string {
  let found = '';
  let isInParagraph = false;
  for (const text of eachDefinition(source)) {
    LINK_DEFINITION.lastIndex = 0;
    const link: string | undefined = isInParagraph ? undefined : LINK_DEFINITION.exec(text)?.[0];
    const definition = FOOTNOTE.test(text) ? text : link;
    if (definition) found += `${definition}\n`;
    isInParagraph = link !== text && !ENDS_PARAGRAPH.test(text.slice(text.lastIndexOf('\n') + 1));
  }
  return found;
}

/** The definitions of a whole text by the label that names them; of several the first counts. */
export function definitionsByLabel(definitions: string): Map<string, string> {
  const all = new Map<string, string>();
  for (const definition of eachDefinition(definitions)) {
    const label = labelOf(definition);
    if (label && !all.has(label)) all.set(label, definition);
  }
  return all;
}

/** The block with the definitions that it names, and doesn't hold itself, put before it. */
export function withDefinitions(source: string, definitions: Map<string, string>): string {
  if (definitions.size === 0) return source;
  const own = new Set(eachDefinition(source).map(labelOf));
  const named = new Set(source.match(/\[[^[\]\n]+\]/g)?.map((label) => label.toLowerCase()));
  const missing = [...named].flatMap((label) => (own.has(label) ? [] : (definitions.get(label) ?? [])));
  return missing.length > 0 ? `${missing.join('\n')}\n\n${source}` : source;
}

function blockAt(content: string, start: number, held?: Block): { block: Block; end: number } {
  FENCE.lastIndex = start;
  const fence = FENCE.exec(content);
  if (fence) return codeBlock(content, start, fence[1] ?? fence[3]!, fence[2] ?? fence[4]!);
  const cut = isTableHead(content, start) && cutLongTable(content, start, held?.kind === 'table' ? held : undefined);
  if (cut) return { block: { kind: 'table', start, ...cut.table }, end: cut.end };
  const end = textEnd(content, start);
  return { block: { kind: 'text', start, source: content.slice(start, end).trimEnd() }, end };
}

/**
 * Cuts a message into blocks. Of a message that has grown since, only the last blocks are cut anew: the others are done.
 * What lies beyond `maxBlocks` is left uncut.
 */
export function splitBlocks(
  content: string,
  held?: MarkdownBlocks,
  maxBlocks = Number.POSITIVE_INFINITY,
): MarkdownBlocks {
  // A new line may still join the block before it, which may stand in the group before.
  // Compared whole, which is many times faster than `startsWith`.
  const grown = held && content.slice(0, held.content.length) === held.content;
  const groups = grown ? held.groups.slice(0, -2) : [];
  let at = grown && groups.length > 0 ? held.groups[groups.length]!.start : 0;
  const cutAnew = new Map(
    grown ? held.groups.slice(groups.length).flatMap(({ blocks }) => blocks.map((block) => [block.start, block])) : [],
  );
  let count = groups.reduce((sum, { blocks }) => sum + blocks.length, 0);
  let group: Group | undefined;
  while (at < content.length) {
    const line = lineAt(content, at);
    if (!line.trim()) {
      at += line.length + 1;
      continue;
    }
    if (!group || group.blocks.length === GROUP_SIZE || HEADING.test(line)) {
      if (count >= maxBlocks) break;
      group = { start: at, blocks: [], definitions: '' };
      groups.push(group);
    }
    const { block, end } = blockAt(content, at, cutAnew.get(at));
    group.blocks.push(block);
    count += 1;
    if (block.kind === 'text') group.definitions += definitionsIn(block.source);
    at = end;
  }
  return { content, groups, definitions: groups.map((group) => group.definitions).join('') };
}

/**
 * Footnotes are numbered through a whole text and listed once at its end, so a text that has some is parsed in one piece,
 * if `fits` allows it.
 */
export function wholeIfFootnoted(
  cut: MarkdownBlocks,
  fits: (source: string, blocks: Block[]) => boolean,
): MarkdownBlocks {
  const { content, groups, definitions } = cut;
  if (!/^ {0,3}\[\^/m.test(definitions)) return cut;
  const blocks = groups.flatMap((group) => group.blocks);
  const source = blocks
    .map((block, at) => {
      const text = content.slice(block.start, blocks[at + 1]?.start);
      return block.kind === 'text' && MEDIA_LINE.test(block.source) ? `${text}\n` : text;
    })
    .join('');
  if (!fits(source, blocks)) return cut;
  return {
    content,
    definitions: '',
    groups: [{ start: 0, definitions: '', blocks: [{ kind: 'text', start: 0, source }] }],
  };
}
