import './code.css';
import { type CSSProperties, memo, useMemo } from 'react';
import { cn } from '../../lib/cn';
import { escapeHtml } from './code-html';
import { columnsOf, farAway, inPieces, PIECE_LINES, useGradually } from './in-pieces';
import { TrustedHtml } from './trusted-html';
import { type Code, useHighlighted } from './use-highlighted';

const LINE_HEIGHT = 20;

/** The numbers are drawn by the stylesheet, so what is copied is the code alone. */
const Piece = memo(function Piece({ text, html, first }: { text: string; html?: string; first: number }) {
  const lines = (html ?? escapeHtml(text)).slice(0, -1).split('\n');
  const numbered = lines.map((line, i) => `<div data-n="${first + i}"><span>${line || '\n'}</span></div>`);
  return <TrustedHtml html={numbered.join('')} style={farAway(text, LINE_HEIGHT)} />;
});

/** A whole file with line numbers. Its start is there at once; the rest, and the colours, follow frame by frame. */
export function CodeLines({ text, language, wrap }: Code & { wrap: boolean }) {
  const html = useHighlighted({ text, language });
  const { pieces, count, columns } = useMemo(() => {
    const lines = text.split('\n');
    return { pieces: inPieces(lines), count: lines.length, columns: columnsOf(text) };
  }, [text]);
  const shown = useGradually(pieces);
  const coloured = useGradually(html ?? undefined);
  const style = {
    '--gutter': `calc(${String(count).length + 1}ch + 1.25rem)`,
    width: wrap ? undefined : `max(100%, calc(${columns}ch + var(--gutter) + 12px))`,
    minHeight: count * LINE_HEIGHT,
  } as CSSProperties;
  return (
    <div className="h-full overflow-auto bg-page py-2">
      <div className={cn('code-lines', wrap ? 'wrap-anywhere whitespace-pre-wrap' : 'whitespace-pre')} style={style}>
        {pieces.slice(0, shown).map((piece, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a piece is nothing but its place
          <Piece key={i} text={piece} html={i < coloured ? html?.[i] : undefined} first={i * PIECE_LINES + 1} />
        ))}
      </div>
    </div>
  );
}
