import './code.css';
import { useEffect, useState } from 'react';
import { askCodeWorker } from './highlight';
import type { DiffFormat } from './render-diff';
import { TrustedHtml } from './trusted-html';

interface Props {
  /** A unified patch of one or more files. */
  patch: string;
  format?: DiffFormat;
  /** Names each file above its lines; several files are always named. */
  withNames?: boolean;
}

/** The lines of a patch, in colour; it is as wide as its longest line. What was drawn stays until the next is ready. */
export function PatchView({ patch, format = 'line-by-line', withNames = false }: Props) {
  const [html, setHtml] = useState<string>();
  const [failed, setFailed] = useState(false);
  useEffect(() => {
    if (!patch.trim()) {
      setHtml('');
      return;
    }
    let overtaken = false;
    askCodeWorker({ kind: 'diff', patch, format, withNames }).then(
      (html) => overtaken || setHtml(html),
      () => overtaken || setFailed(true),
    );
    return () => {
      overtaken = true;
    };
  }, [patch, format, withNames]);

  if (html === undefined && failed) return <pre className="diff px-3 py-1.5">{patch}</pre>;
  // Until the first drawing is there, its place is kept.
  if (html === undefined) return <div style={{ height: 20 * patch.split('\n').length }} />;
  return <TrustedHtml html={html} className="diff" />;
}
