import { useFlash } from './use-flash';

/** Copies a text, and says for `ms` milliseconds that it did. Where the clipboard refuses, it says nothing. */
export function useCopy(ms = 1500): [copied: boolean, copy: (text: string) => void] {
  const [copied, flash] = useFlash(ms);
  return [copied, (text) => void navigator.clipboard?.writeText(text).then(flash, () => {})];
}
