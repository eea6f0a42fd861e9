import { cn } from '../shell/cn';

/** Code that stands for itself, in its own lines; long ones scroll sideways. */
export function CodeBox({ text, language, className }: { text: string; language?: string; className?: string }) {
  return (
    <pre
      className={cn(
        'my-2.5 overflow-x-auto rounded-md border border-line bg-sunken px-2.5 py-1.5 font-mono text-sm text-ink first:mt-0 last:mb-0',
        className,
      )}
    >
      <code className={language && `language-${language}`}>{text}</code>
    </pre>
  );
}
