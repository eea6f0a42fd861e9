import { parse } from 'diff2html/lib/diff-parser';
import { diffHighlight } from 'diff2html/lib/render-utils';
import type { DiffBlock, DiffFile, DiffLine } from 'diff2html/lib/types';
import { escapeHtml, splitHighlightedLines } from './code-html';
import { highlightLanguageFor, isCodeLanguage } from './highlight-language';
import { highlightText } from './highlight-text';

export type DiffFormat = 'line-by-line' | 'side-by-side';

/** Two lines of which more than this part differs are two lines, not one that changed. */
const MAX_CHANGED = 0.6;
/** Nobody reads longer lines word by word, and comparing them takes seconds. */
const maxLineLengthHighlight = 1000;

const textOf = (line: DiffLine) => line.content.slice(1);

/** The lines of one side of a hunk, in colour: both sides are whole pieces of code, their mixture isn't. */
function colour(lines: DiffLine[], without: string, language: string): Map<DiffLine, string> {
  const side = lines.filter((line) => line.type !== without);
  const text = side.map(textOf).join('\n');
  const html = isCodeLanguage(language) ? splitHighlightedLines(highlightText(text, language)) : [];
  return new Map(side.map((line, i) => [line, html[i] ?? escapeHtml(textOf(line))]));
}

/** A tag, an escaped character or the text between them. */
const TOKENS = /<[^>]*>|&[^;]+;|[^<&]+/g;

type Range = [start: number, end: number];

/** Where the text between the given tags stands in a line. */
function rangesOf(html: string, tag: 'ins' | 'del'): Range[] {
  const ranges: Range[] = [];
  let at = 0;
  let start = 0;
  for (const [token] of html.matchAll(TOKENS)) {
    if (token.startsWith(`<${tag}`)) start = at;
    else if (token.startsWith('</')) ranges.push([start, at]);
    else if (!token.startsWith('<')) at += token.startsWith('&') ? 1 : token.length;
  }
  return ranges;
}

/** Marks pieces of a coloured line, each within the colours that it crosses. */
function mark(html: string, ranges: Range[]): string {
  let at = 0;
  let marked = false;
  let out = '';
  const turn = (on: boolean) => {
    if (on !== marked) out += on ? '<mark>' : '</mark>';
    marked = on;
  };
  for (const [token] of html.matchAll(TOKENS)) {
    if (token.startsWith('<')) {
      turn(false);
      out += token;
      continue;
    }
    const isEntity = token.startsWith('&');
    // A text is cut wherever a range begins or ends.
    for (let rest = token; rest; ) {
      const [start, end] = ranges.find(([, end]) => end > at) ?? [Infinity, Infinity];
      turn(start <= at);
      const piece = isEntity ? rest : rest.slice(0, (start <= at ? end : start) - at);
      out += piece;
      at += isEntity ? 1 : piece.length;
      rest = rest.slice(piece.length);
    }
  }
  turn(false);
  return out;
}

/** Marks what changed within lines that were replaced by similar ones. */
function markChanges(removed: DiffLine[], added: DiffLine[], html: Map<DiffLine, string>): void {
  for (const [i, before] of removed.entries()) {
    const after = added[i];
    if (!after) return;
    const { oldLine, newLine } = diffHighlight(before.content, after.content, false, { maxLineLengthHighlight });
    const changes = [
      { line: before, ranges: rangesOf(oldLine.content, 'del') },
      { line: after, ranges: rangesOf(newLine.content, 'ins') },
    ];
    const changed = changes.flatMap(({ ranges }) => ranges).reduce((sum, [start, end]) => sum + end - start, 0);
    if (changed > MAX_CHANGED * (textOf(before).length + textOf(after).length)) continue;
    for (const { line, ranges } of changes) html.set(line, mark(html.get(line)!, ranges));
  }
}

/** The lines of a hunk, in runs of what was taken out and of what came in its place. */
function runsOf(lines: DiffLine[]): { removed: DiffLine[]; added: DiffLine[]; kept?: DiffLine }[] {
  const runs: { removed: DiffLine[]; added: DiffLine[]; kept?: DiffLine }[] = [];
  for (const line of lines) {
    let run = runs.at(-1);
    if (line.type === 'context') {
      runs.push({ removed: [], added: [], kept: line });
      continue;
    }
    if (!run || run.kept || (line.type === 'delete' && run.added.length > 0)) {
      run = { removed: [], added: [] };
      runs.push(run);
    }
    run[line.type === 'delete' ? 'removed' : 'added'].push(line);
  }
  return runs;
}

const LOOKS = { delete: ['del', '−'], insert: ['add', '+'], context: ['', ''] } as const;

/** What stands after the place of a hunk: the function that its lines are in. */
const scopeOf = (header: string) => header.replace(/^@@[^@]*@@+ ?/, '');

/** The lines of a hunk, each as HTML. What is left out between two hunks shows as a gap. */
function hunk({ header, lines }: DiffBlock, isFirst: boolean, language: string, format: DiffFormat): string[] {
  const html = new Map([...colour(lines, 'insert', language), ...colour(lines, 'delete', language)]);
  const cell = (line: DiffLine | undefined, number: number | undefined) => {
    if (!line) return '<div></div>';
    const [kind, sign] = LOOKS[line.type];
    const ending = line.noNewline ? `<em>${escapeHtml(line.noNewline)}</em>` : '';
    // Else a copy would lack the empty lines.
    const text = html.get(line) + (textOf(line) ? '' : '\n');
    return `<div class="diff-line ${kind}"><i data-n="${number}"></i><b data-n="${sign}"></b><span>${text}${ending}</span></div>`;
  };
  const rows = runsOf(lines).flatMap(({ removed, added, kept }) => {
    markChanges(removed, added, html);
    if (format === 'line-by-line') {
      return [...removed, ...added, ...(kept ? [kept] : [])].map((line) =>
        cell(line, line.newNumber ?? line.oldNumber),
      );
    }
    const before = kept ? [kept] : removed;
    const after = kept ? [kept] : added;
    return Array.from({ length: Math.max(before.length, after.length) }, (_, i) => {
      const left = cell(before[i], before[i]?.oldNumber);
      const right = cell(after[i], after[i]?.newNumber);
      return `<div class="diff-pair">${left}${right}</div>`;
    });
  });
  const scope = scopeOf(header);
  return scope || !isFirst ? [`<div class="diff-hunk">${escapeHtml(scope || '⋯')}</div>`, ...rows] : rows;
}

const nameOf = ({ oldName, newName, isRename }: DiffFile) =>
  isRename ? `${oldName} → ${newName}` : newName === '/dev/null' ? oldName : newName;

/** The lines of a unified patch as HTML. Its files are named when asked for, and when there are several. */
export function renderDiff(patch: string, format: DiffFormat, withNames: boolean): string[] {
  // Some tools send bare hunks.
  const files = parse(/^(?:diff --|--- )/m.test(patch) ? patch : `--- a/file\n+++ b/file\n${patch}`);
  return files.flatMap((file) => {
    const named = withNames || files.length > 1;
    const language = highlightLanguageFor(file.newName === '/dev/null' ? file.oldName : file.newName);
    const hunks = file.blocks.flatMap((block, i) => hunk(block, i === 0, language, format));
    return [
      ...(named ? [`<div class="diff-file">${escapeHtml(nameOf(file))}</div>`] : []),
      ...(hunks.length > 0 ? hunks : ['<div class="diff-hunk">File without changes</div>']),
    ];
  });
}
