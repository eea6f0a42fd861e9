import { memo, useContext, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef } from 'react';
import ReactMarkdown, { type Options } from 'react-markdown';
import { UNDRAWN_WORDS } from '../../../common/find-events';
import { WordsOnlyContext } from '../../lib/drawn-later';
import type { Part } from '../../lib/row-places';
import { useRowWindow } from '../../lib/row-window';
import { BETWEEN_ROWS, useUndrawnWords } from '../../lib/use-undrawn-words';
import { safeUrl } from './link-targets';
import type { LongTable, TableRows } from './long-tables';
import { withDefinitions } from './markdown-blocks';
import { DefinitionsContext, DialectContext } from './markdown-dialect';
import { TableFrame } from './markdown-elements';
import { PlainText } from './plain-text';
import { columnsOf, rowsOf } from './table-columns';
import { MAX_PARSED_LENGTH, MAX_ROWS_WEIGHT, weigh } from './tangled-markdown';

/** Of a table's parsed text only this part: its head, or its rows with the notes that they name. */
interface Node {
  type: string;
  tagName?: string;
  properties?: object;
  children?: Node[];
}
const partOf = (part: 'thead' | 'tbody') => () => (tree: Node) => {
  const [table, ...notes] = tree.children!.filter(({ type }) => type === 'element');
  const found = table?.children?.find(({ tagName }) => tagName === part);
  if (found && notes.length > 0 && part === 'tbody') {
    const cell = { type: 'element', tagName: 'td', properties: { colSpan: 1000 }, children: notes };
    found.children!.push({ type: 'element', tagName: 'tr', properties: {}, children: [cell] });
  }
  tree.children = found ? [found] : [];
};
const HEAD = [partOf('thead')] as Options['rehypePlugins'];
const ROWS = [partOf('tbody')] as Options['rehypePlugins'];

function TablePart({ source, part }: { source: string; part: Options['rehypePlugins'] }) {
  const { plugins, elements } = useContext(DialectContext);
  return (
    <ReactMarkdown remarkPlugins={plugins} rehypePlugins={part} components={elements} urlTransform={safeUrl}>
      {source}
    </ReactMarkdown>
  );
}

const Rows = memo(function Rows({ head, rows, columns }: { head: string; rows: string; columns: number }) {
  const definitions = useContext(DefinitionsContext);
  const isLong = rows.length > MAX_PARSED_LENGTH;
  const source = isLong ? rows : withDefinitions(`${head}\n${rows}`, definitions);
  if (weigh(source) <= MAX_ROWS_WEIGHT) return <TablePart source={source} part={ROWS} />;
  return (
    <tbody>
      <tr>
        <td colSpan={columns}>
          <PlainText text={rows} />
        </td>
      </tr>
    </tbody>
  );
});

const textOf = (rows: Pick<TableRows, 'source'>) => rowsOf(rows).flat().join(BETWEEN_ROWS);

const ROW_HEIGHT = 31;
const LINE_HEIGHT = 18;
const CHARACTERS_PER_LINE = 130;

/** About how high these rows will be, in pixels. */
const heightOf = ({ source, count }: TableRows) =>
  count * ROW_HEIGHT + LINE_HEIGHT * Math.floor(source.length / CHARACTERS_PER_LINE / count) * count;

/** What scrolls a table up and down. */
function scrollerOf(table: HTMLElement | null): HTMLElement {
  for (let box = table?.parentElement?.parentElement; box; box = box.parentElement) {
    if (box.scrollHeight > box.clientHeight && /auto|scroll/.test(getComputedStyle(box).overflowY)) return box;
  }
  return document.documentElement;
}

/** Puts the words of rows that aren't drawn into the page, until the answer is called. */
function showWords(
  table: HTMLTableElement,
  parts: Part<TableRows>[],
  rows: TableRows[],
  isWanted: (body: HTMLElement) => boolean = () => true,
): () => void {
  const filled: HTMLTableSectionElement[] = [];
  const drawn = table.querySelector<HTMLTableRowElement>('tbody:not([aria-hidden]) tr')?.cells;
  for (const [index, body] of [...table.tBodies].entries()) {
    const gap = parts[index]?.gap;
    if (!gap || !isWanted(body)) continue;
    filled.push(body);
    const place = body.rows[0]!;
    const copied = rows.slice(gap.from, gap.to).flatMap(rowsOf);
    place.hidden = true;
    for (const cells of copied) {
      const row = body.insertRow();
      for (const [column, words] of cells.entries()) {
        const cell = row.insertCell();
        cell.textContent = words;
        cell.className = drawn?.[column]?.className ?? '';
        cell.style.textAlign = drawn?.[column]?.style.textAlign ?? '';
      }
    }
  }
  return () => {
    for (const body of filled) {
      while (body.rows.length > 1) body.deleteRow(-1);
      body.rows[0]!.hidden = false;
    }
  };
}

/** For a selection that runs over such rows. */
function showForCopy(table: HTMLTableElement, parts: Part<TableRows>[], rows: TableRows[]): void {
  const selection = document.getSelection();
  if (!selection || selection.isCollapsed) return;
  // The browser copies once all listeners have run.
  setTimeout(showWords(table, parts, rows, (body) => selection.containsNode(body, true)));
}

/** New rows of a growing table are drawn before they come into view. */
const AHEAD = 100;

/** The browser lays out and paints all drawn rows of a table with each that is added. */
const LIMITS = { margin: 600, keptRows: 30, lastRows: 100 };

/** So long a window stands still at most to draw its tables for paper. Of the rows beyond that only the words are printed. */
const PRINT_MS = 10_000;

/** A table of any length, whose rows are drawn when the reader comes near them. */
export const LongTableView = ({ table }: { table: LongTable }) =>
  useContext(WordsOnlyContext) ? <TableWords table={table} /> : <ScrolledTable table={table} />;

/** Out of sight no row is nearer than the others, and all of them would be drawn. */
function TableWords({ table: { head, rows } }: { table: LongTable }) {
  const names = { source: head.slice(0, head.indexOf('\n')) };
  return <p>{[names, ...rows].map(textOf).join(BETWEEN_ROWS)}</p>;
}

const ScrolledTable = memo(function ScrolledTable({ table }: { table: LongTable }) {
  const { head, columns, rows } = table;
  const element = useRef<HTMLTableElement>(null);
  const view = useMemo(
    () => ({
      get current() {
        return element.current && scrollerOf(element.current);
      },
    }),
    [],
  );
  const { places, parts, looks, drawVisible, drawSoon, draw, drawAll, keep } = useRowWindow(
    rows,
    heightOf,
    view,
    element,
    undefined,
    LIMITS,
  );
  useUndrawnWords(element, places, parts, draw, textOf);
  const latest = useRef(parts);
  useLayoutEffect(() => {
    latest.current = parts;
  }, [parts]);
  const onCopy = useEffectEvent(() => showForCopy(element.current!, parts, rows));
  const onPrint = useEffectEvent(({ timeStamp }: Event) => {
    // The tables of hidden tabs aren't printed.
    if (!element.current!.checkVisibility()) return;
    const giveUpRows = drawAll(timeStamp + PRINT_MS);
    const removeWords = showWords(element.current!, latest.current, rows);
    const onPrinted = () => {
      removeWords();
      giveUpRows();
    };
    window.addEventListener('afterprint', onPrinted, { once: true });
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: after each change of the table
  useLayoutEffect(() => drawVisible(AHEAD), [places, looks, drawVisible]);
  useLayoutEffect(() => {
    const body = element.current!;
    const onFocus = ({ target }: FocusEvent) => {
      const index = [...body.tBodies].findIndex((rows) => rows.contains(target as Element));
      keep(latest.current[index]?.row?.key);
    };
    body.addEventListener('focusin', onFocus);
    document.addEventListener('scroll', drawSoon, { capture: true, passive: true });
    document.addEventListener('copy', onCopy);
    window.addEventListener('beforeprint', onPrint);
    return () => {
      body.removeEventListener('focusin', onFocus);
      document.removeEventListener('scroll', drawSoon, { capture: true });
      document.removeEventListener('copy', onCopy);
      window.removeEventListener('beforeprint', onPrint);
    };
  }, [drawSoon, keep]);

  // What moves the table without a scroll, such as a tab that is shown again.
  useEffect(() => {
    const views = new IntersectionObserver((gaps) => gaps.some(({ isIntersecting }) => isIntersecting) && drawSoon());
    parts.forEach(({ gap }, index) => {
      if (gap) views.observe(element.current!.tBodies[index]!);
    });
    return () => views.disconnect();
  }, [parts, drawSoon]);

  const { widths, least } = useMemo(() => columnsOf(table), [table]);
  return (
    <TableFrame ref={element} isFixed style={{ minWidth: least }}>
      <colgroup className="[overflow-anchor:none]">
        {widths.map((width, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a column is nothing but its place
          <col key={i} style={{ width }} />
        ))}
      </colgroup>
      <TablePart source={head} part={HEAD} />
      {parts.map(({ row, gap }) =>
        !gap ? (
          <Rows key={row.key} head={head} rows={row.source} columns={columns} />
        ) : (
          <tbody key={`before ${rows[gap.to]?.key}`} aria-hidden className="[overflow-anchor:none]">
            <tr>
              <td colSpan={columns} className="p-0">
                <div
                  {...{ [UNDRAWN_WORDS]: '' }}
                  className="[content-visibility:hidden]"
                  style={{ height: places.above[gap.to]! - places.above[gap.from]! }}
                />
              </td>
            </tr>
          </tbody>
        ),
      )}
    </TableFrame>
  );
});
