import { useFlash } from '../../lib/use-flash';

const COPIED_MS = 1500;

/** Copies a text, and says for a moment that it did. */
export function useCopy(): [copied: boolean, copy: (text: string) => void] {
  const [copied, flash] = useFlash(COPIED_MS);
  const copy = (text: string) => {
    navigator.clipboard.writeText(text).catch(() => {});
    flash();
  };
  return [copied, copy];
}
