import { memo } from 'react';
import { cn } from '../../lib/cn';
import { inPieces } from './in-pieces';

const Piece = memo(function Piece({ text }: { text: string }) {
  return <span className="block">{text}</span>;
});

/** Code that stands for itself, in its own lines; long ones scroll sideways. */
export function CodeBox({ text, language, className }: { text: string; language?: string; className?: string }) {
  return (
    <pre
      dir="ltr"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys scroll what has the focus
      tabIndex={0}
      className={cn(
        'mt-2.5 overflow-x-auto rounded-md border border-line bg-sunken px-2.5 py-1.5 font-mono text-sm text-ink',
        className,
      )}
    >
      <code className={language && `language-${language}`}>
        {inPieces(text.split('\n')).map((lines, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: code that grows only adds pieces at its end
          <Piece key={i} text={lines} />
        ))}
      </code>
    </pre>
  );
}
