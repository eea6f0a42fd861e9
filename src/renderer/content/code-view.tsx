import './code.css';
import { cn } from '../shell/cn';
import { TrustedHtml } from './trusted-html';
import { useHighlighted } from './use-highlighted';

/** A whole file of code. It is there at once, and in colour as soon as the highlighter has answered. */
export function CodeView({ text, language }: { text: string; language?: string }) {
  const html = useHighlighted(text, language);
  const box = 'min-w-max p-3 whitespace-pre';
  return (
    <div className="h-full overflow-auto bg-sunken font-mono text-sm [tab-size:4]">
      {html ? (
        <TrustedHtml html={html} className={box} />
      ) : (
        // Lines that will be in colour in a moment already stand as they will then.
        <div className={cn(box, html === null && 'min-w-0 break-words whitespace-pre-wrap')}>{text}</div>
      )}
    </div>
  );
}
