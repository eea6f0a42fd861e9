import { useEffect, useState } from 'react';

const COPIED_MS = 1500;

/** Copies a text, and says for a moment that it did. */
export function useCopy(): [copied: boolean, copy: (text: string) => void] {
  const [copies, setCopies] = useState(0);
  useEffect(() => {
    if (!copies) return;
    const timer = setTimeout(() => setCopies(0), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copies]);
  const copy = (text: string) => {
    navigator.clipboard.writeText(text).catch(() => {});
    setCopies(copies + 1);
  };
  return [copies > 0, copy];
}
