import { useEffect, useState } from 'react';
import { Input } from '../../kit/input';
import type { Question } from '../../kit/use-confirm';

const COPIED_MS = 1500;

/** Copies a link and names it for a moment. Where the clipboard refuses, a box offers it for copying by hand. */
export function useCopyLink(ask: (question: Question) => Promise<boolean>, title: string) {
  const [copied, setCopied] = useState<{ link: string } | null>(null);
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(null), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copied]);

  async function copy(link: string): Promise<void> {
    try {
      await navigator.clipboard.writeText(link);
      setCopied({ link });
    } catch {
      const text = <Input readOnly aria-label="Link" value={link} onFocus={(event) => event.target.select()} />;
      void ask({ title, text, action: 'Done', cancel: false });
    }
  }
  return { copiedLink: copied?.link, copy };
}
