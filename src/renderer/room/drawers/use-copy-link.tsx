import { useState } from 'react';
import { Input } from '../../kit/input';
import type { Question } from '../../kit/use-confirm';
import { useFlash } from '../../lib/use-flash';

const COPIED_MS = 1500;

/** Copies a link and names it for a moment. Where the clipboard refuses, a box offers it for copying by hand. */
export function useCopyLink(ask: (question: Question) => Promise<boolean>, title: string) {
  const [copied, setCopied] = useState<string>();
  const [isShown, show] = useFlash(COPIED_MS);

  async function copy(link: string): Promise<void> {
    try {
      await navigator.clipboard.writeText(link);
      setCopied(link);
      show();
    } catch {
      const text = <Input readOnly aria-label="Link" value={link} onFocus={(event) => event.target.select()} />;
      void ask({ title, text, action: 'Done', cancel: false });
    }
  }
  return { copiedLink: isShown ? copied : undefined, copy };
}
