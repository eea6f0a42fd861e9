import { Check, Copy } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button } from '../../kit/button';
import { Tooltip } from '../../kit/tooltip';

const COPIED_MS = 2000;

/** The way around a clipboard that refuses the page. */
function copyThroughField(text: string): void {
  const field = document.createElement('textarea');
  field.value = text;
  field.style.cssText = 'position:fixed;opacity:0';
  document.body.append(field);
  field.select();
  document.execCommand('copy');
  field.remove();
}

export function CopyMarkdownButton({ content }: { content: string }) {
  const [copied, setCopied] = useState(0);
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(0), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copied]);

  const copy = async () => {
    try {
      await navigator.clipboard.writeText(content);
    } catch {
      copyThroughField(content);
    }
    setCopied((times) => times + 1);
  };

  return (
    <Tooltip label="Copy as markdown">
      <Button size="sm" variant="ghost" icon={copied ? Check : Copy} className="font-normal text-muted" onClick={copy}>
        {copied ? 'Copied!' : 'Copy markdown'}
      </Button>
    </Tooltip>
  );
}
