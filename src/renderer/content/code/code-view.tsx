import './code.css';
import { useMemo } from 'react';
import { ScrollBox } from '../../kit/scroll-box';
import { columnsOf, farAway, inPieces, useGradually } from './in-pieces';
import { TrustedHtml } from './trusted-html';
import { type Code, useHighlighted } from './use-highlighted';

const LINE_HEIGHT = 18;

/** A whole file of code. It is there at once, and in colour as soon as the highlighter has answered. */
export function CodeView({ text, language }: Code) {
  const html = useHighlighted({ text, language });
  const plain = useMemo(() => inPieces(text.split('\n')), [text]);
  const columns = useMemo(() => columnsOf(text), [text]);
  const coloured = useGradually(html ?? undefined);
  // Lines that will be in colour in a moment already stand as they will then; those that stay plain wrap.
  const wraps = html === null;
  return (
    <ScrollBox className="h-full bg-sunken py-3 font-mono text-sm [tab-size:4]">
      <div
        className={wraps ? 'break-words whitespace-pre-wrap' : 'whitespace-pre'}
        style={wraps ? undefined : { width: `max(100%, calc(${columns}ch + 24px))` }}
      >
        {plain.map((lines, i) => {
          const piece = html?.[i];
          return piece !== undefined && i < coloured ? (
            // biome-ignore lint/suspicious/noArrayIndexKey: a piece is nothing but its place
            <TrustedHtml key={i} html={piece} className="px-3" style={farAway(lines, LINE_HEIGHT)} />
          ) : (
            // biome-ignore lint/suspicious/noArrayIndexKey: a piece is nothing but its place
            <div key={`plain ${i}`} className="px-3" style={farAway(lines, LINE_HEIGHT)}>
              {lines}
            </div>
          );
        })}
      </div>
    </ScrollBox>
  );
}
