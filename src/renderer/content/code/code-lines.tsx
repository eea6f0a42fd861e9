import './code.css';
import { type CSSProperties, memo, useMemo } from 'react';
import { ScrollBox } from '../../kit/scroll-box';
import { cn } from '../../lib/cn';
import { escapeHtml } from './code-html';
import { columnsOf, farAway, inPieces, PIECE_LINES, useGradually } from './in-pieces';
import { TrustedHtml } from './trusted-html';
import { type Code, useHighlighted } from './use-highlighted';

const LINE_HEIGHT = 20;
/** Laying out a line of minified code at once takes up to a second. One this long stays plain, and comes in stretches. */
const LONG_LINE = 10_000;
const STRETCH = /[^\n]{1,2000}/gu;

const plainLine = (line: string) =>
  line.length > LONG_LINE
    ? line.replace(STRETCH, (stretch) => `<span class="stretch">${escapeHtml(stretch)}</span>`)
    : escapeHtml(line);

interface PieceProps {
  text: string;
  html?: string;
  first: number;
  wrap: boolean;
}

/** The numbers are drawn by the stylesheet, so what is copied is the code alone. */
const Piece = memo(function Piece({ text, html, first, wrap }: PieceProps) {
  const code = html ?? text.split('\n').map(plainLine).join('\n');
  const lines = code.slice(0, -1).split('\n');
  const row = (numbers: string | number, content: string) => `<div data-n="${numbers}"><span>${content}</span></div>`;
  // Only wrapped lines need a row each; one row for all of them is far less to lay out.
  const rows = wrap
    ? lines.map((line, i) => row(first + i, line || '\n')).join('')
    : row(lines.map((_, i) => first + i).join('\n'), code);
  return <TrustedHtml html={rows} style={farAway(text, LINE_HEIGHT)} />;
});

/** A whole file with line numbers. Its start is there at once; the rest, and the colours, follow frame by frame. */
export function CodeLines({ text: source, language, wrap }: Code & { wrap: boolean }) {
  // HTML reads a carriage return as a line break of its own, which has no number.
  const text = useMemo(() => source.replaceAll('\r', ''), [source]);
  const { pieces, count, columns } = useMemo(() => {
    const lines = text.split('\n');
    return { pieces: inPieces(lines), count: lines.length, columns: columnsOf(text) };
  }, [text]);
  const html = useHighlighted({ text: columns > LONG_LINE ? '' : text, language });
  const shown = useGradually(pieces);
  const coloured = useGradually(html ?? undefined);
  const style = {
    '--gutter': `calc(${String(count).length + 1}ch + 1.25rem)`,
    width: wrap ? undefined : `max(100%, calc(${columns}ch + var(--gutter) + 12px))`,
    minHeight: count * LINE_HEIGHT,
  } as CSSProperties;
  return (
    <ScrollBox className="h-full bg-page py-2">
      <div className={cn('code-lines', wrap ? 'wrap-anywhere whitespace-pre-wrap' : 'whitespace-pre')} style={style}>
        {pieces.slice(0, shown).map((piece, i) => (
          <Piece
            // biome-ignore lint/suspicious/noArrayIndexKey: a piece is nothing but its place
            key={i}
            wrap={wrap}
            text={piece}
            html={i < coloured ? html?.[i] : undefined}
            first={i * PIECE_LINES + 1}
          />
        ))}
      </div>
    </ScrollBox>
  );
}
