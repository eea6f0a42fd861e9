import './code.css';
import { useEffect, useMemo, useState } from 'react';
import { askCodeWorker } from './highlight';
import { columnsOf, farAway, useGradually } from './in-pieces';
import type { DiffFormat } from './render-diff';
import { TrustedHtml } from './trusted-html';

interface Props {
  /** A unified patch of one or more files. */
  patch: string;
  format?: DiffFormat;
  /** Names each file above its lines; several files are always named. */
  withNames?: boolean;
}

const LINE_HEIGHT = 20;
/** The number and the sign before a line, and some space after it. */
const GUTTER = 10;
/** What isn't drawn as a line. */
const HEADERS = /^(?:diff --git |index |(?:---|\+\+\+) [ab]?\/).*$/gm;

/** The lines of a patch, in colour; it is as wide as its longest line. What was drawn stays until the next is ready. */
export function PatchView({ patch, format = 'line-by-line', withNames = false }: Props) {
  /** Null when the patch can't be drawn, and stands as it is. */
  const [html, setHtml] = useState<string[] | null>();
  useEffect(() => {
    let overtaken = false;
    const drawing = patch.trim() ? askCodeWorker({ kind: 'diff', patch, format, withNames }) : Promise.resolve([]);
    const show = (html: string[] | null) => overtaken || setHtml(html);
    drawing.then(show, () => show(null));
    return () => {
      overtaken = true;
    };
  }, [patch, format, withNames]);
  const shown = useGradually(html ?? undefined);
  const columns = useMemo(() => columnsOf(patch.replace(HEADERS, '')) + GUTTER, [patch]);

  if (html === null) return <pre className="diff px-3 py-1.5">{patch}</pre>;
  const whole = html !== undefined && shown >= html.length;
  return (
    <div
      className="diff"
      style={{
        width: format === 'line-by-line' ? `max(100%, ${columns}ch)` : undefined,
        minHeight: whole ? undefined : LINE_HEIGHT * patch.split('\n').length,
      }}
    >
      {html?.slice(0, shown).map((lines, i) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a piece is nothing but its place
        <TrustedHtml key={i} html={lines} style={farAway(lines, LINE_HEIGHT)} />
      ))}
    </div>
  );
}
