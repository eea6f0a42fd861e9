import { useEffect, useState } from 'react';
import { highlightCode } from './highlight';

/**
 * The text in colour as HTML. Undefined until that is known, null when the text stays plain: it is empty, very long, or
 * the highlighter failed.
 */
export function useHighlighted(text: string, language?: string): string | null | undefined {
  const [held, setHeld] = useState<{ text: string; language?: string; html: string | null }>();
  useEffect(() => {
    let overtaken = false;
    const show = (html: string | null) => overtaken || setHeld({ text, language, html });
    highlightCode(text, language).then(show, () => show(null));
    return () => {
      overtaken = true;
    };
  }, [text, language]);
  return held?.text === text && held.language === language ? held.html : undefined;
}
