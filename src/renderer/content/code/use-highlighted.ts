import { useEffect, useState } from 'react';
import { highlightPieces } from './highlight';

export interface Code {
  text: string;
  language?: string;
}

/** The text in colour. Undefined until that is known, null when it stays plain. */
export function useHighlighted({ text, language }: Code): string[] | null | undefined {
  const [held, setHeld] = useState<Code & { html: string[] | null }>();
  useEffect(() => {
    let overtaken = false;
    const show = (html: string[] | null) => overtaken || setHeld({ text, language, html });
    highlightPieces(text, language).then(show, () => show(null));
    return () => {
      overtaken = true;
    };
  }, [text, language]);
  return held?.text === text && held.language === language ? held.html : undefined;
}
