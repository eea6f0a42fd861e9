import { Check, Copy } from 'lucide-react';
import { withOwnPaths } from '../../../common/artifact-links';
import { Button } from '../../kit/button';
import { Tooltip } from '../../kit/tooltip';
import { useFlash } from '../../lib/use-flash';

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
  const [copied, showCopied] = useFlash(COPIED_MS);

  const copy = async () => {
    const written = withOwnPaths(content);
    try {
      await navigator.clipboard.writeText(written);
    } catch {
      copyThroughField(written);
    }
    showCopied();
  };

  return (
    <Tooltip label="Copy as markdown">
      <Button size="sm" variant="ghost" icon={copied ? Check : Copy} className="font-normal text-muted" onClick={copy}>
        {copied ? 'Copied!' : 'Copy markdown'}
      </Button>
    </Tooltip>
  );
}
