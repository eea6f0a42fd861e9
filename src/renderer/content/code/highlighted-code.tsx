import './code.css';
import { useMemo } from 'react';
import { inPieces, outOfView, useGradually } from './in-pieces';
import { TrustedHtml } from './trusted-html';
import { type Code, useHighlighted } from './use-highlighted';

const LINE_HEIGHT = 18;
/** A guess, for the height of what is out of view. */
const COLUMNS = 100;
/** Laying out a longer piece in one go would hold up the page: it is cut into slices, and stays plain. */
const MAX_PIECE_CHARS = 8000;
/** Up to 4,000 characters, ending with a line where there is one, and never inside a surrogate pair. */
const SLICE = /.{0,3999}\n|.{1,4000}/gsu;

const skippedOutOfView = (text: string) =>
  outOfView(Math.max(text.split('\n').length - 1, Math.ceil(text.length / COLUMNS)) * LINE_HEIGHT);

function LongPiece({ text }: { text: string }) {
  return text.match(SLICE)?.map((slice, i) => (
    // Inline blocks, so that a long line is copied without breaks.
    // biome-ignore lint/suspicious/noArrayIndexKey: a slice is nothing but its place
    <span key={i} className="inline-block w-full align-top" style={skippedOutOfView(slice)}>
      {slice}
    </span>
  ));
}

/** Code or a program's output with its long lines wrapped. It is there at once, and in colour a moment later. */
export function HighlightedCode({ text, language }: Code) {
  const html = useHighlighted({ text, language });
  const coloured = useGradually(html ?? undefined);
  const pieces = useMemo(
    () => inPieces(text.split('\n')).map((lines, i) => ({ lines, style: i > 0 ? skippedOutOfView(lines) : undefined })),
    [text],
  );
  return (
    <div className="font-mono text-sm wrap-anywhere whitespace-pre-wrap text-ink [tab-size:4]">
      {pieces.map(({ lines, style }, i) => {
        const isLong = lines.length > MAX_PIECE_CHARS;
        return html?.[i] !== undefined && i < coloured && !isLong ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: a piece is nothing but its place
          <TrustedHtml key={i} html={html[i]} style={style} />
        ) : (
          // biome-ignore lint/suspicious/noArrayIndexKey: a piece is nothing but its place
          <div key={`plain ${i}`} style={style}>
            {isLong ? <LongPiece text={lines} /> : lines}
          </div>
        );
      })}
    </div>
  );
}
