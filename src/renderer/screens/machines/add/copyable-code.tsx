import { Check, Copy } from 'lucide-react';
import { Button } from '../../../kit/button';
import { cn } from '../../../lib/cn';
import { useCopy } from '../../../lib/use-copy';

const COPIED_MS = 1400;
const BOX = 'flex rounded-md border border-line bg-sunken';

function CopyButton({ text, label = 'Copy' }: { text: string; label?: string }) {
  const [copied, copy] = useCopy(COPIED_MS);
  return (
    <Button
      size="sm"
      icon={copied ? Check : Copy}
      aria-label={label}
      title={label}
      className={cn('m-1 w-19', copied && 'text-success-text')}
      onClick={() => copy(text)}
    >
      {copied ? 'Copied' : 'Copy'}
    </Button>
  );
}

export function CopyLine({ command }: { command: string }) {
  return (
    <div className={cn(BOX, 'items-center gap-2 pl-2.5')}>
      <span className="flex min-w-0 flex-1 gap-2 py-1.5 font-mono text-sm">
        <span aria-hidden className="text-faint select-none">
          $
        </span>
        <code className="min-w-0 font-mono wrap-anywhere">{command}</code>
      </span>
      <CopyButton text={command} label={`Copy ${command}`} />
    </div>
  );
}

export function CodeBlock({ text }: { text: string }) {
  return (
    <div className={BOX}>
      <pre className="min-w-0 flex-1 overflow-x-auto px-2.5 py-2.25 font-mono text-sm">{text}</pre>
      <CopyButton text={text} />
    </div>
  );
}

export const InlineCode = ({ children }: { children: string }) => (
  <code className="rounded-xs bg-control px-1 font-mono text-xs whitespace-nowrap text-ink">{children}</code>
);
