import { Code, Eye, Trash2 } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { splitFrontMatter } from '../../../../common/skill-files';
import type { SkillFile } from '../../../../common/skills';
import { DocContent } from '../../../content/markdown/doc-content';
import { PlainText } from '../../../content/markdown/plain-text';
import { IconButton } from '../../../kit/icon-button';

interface Props {
  file: SkillFile;
  autoFocus: boolean;
  /** Without it the file is only read. */
  onChange?: (content: string) => void;
  onRemove?: () => void;
}

const endsLinesWithCrlf = (text: string) => text[text.indexOf('\n') - 1] === '\r';

export function FilePane({ file: { path, content }, autoFocus, onChange, onRemove }: Props) {
  const [isRaw, setRaw] = useState(false);
  const area = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    if (!autoFocus || !area.current) return;
    area.current.focus({ preventScroll: true });
    // A new file begins with a line of its own.
    area.current.setSelectionRange(-1, -1);
  }, [autoFocus]);
  const hasPreview = !onChange && /\.(md|markdown)$/i.test(path);
  return (
    <div className="flex min-w-0 flex-1 flex-col">
      <div className="flex h-9 shrink-0 items-center gap-0.5 border-b border-line pr-1.5 pl-4">
        <span className="mr-auto truncate font-mono text-sm text-muted">/{path}</span>
        {hasPreview && (
          <>
            <IconButton size="sm" icon={Eye} label="Preview file" aria-pressed={!isRaw} onClick={() => setRaw(false)} />
            <IconButton size="sm" icon={Code} label="View raw file" aria-pressed={isRaw} onClick={() => setRaw(true)} />
          </>
        )}
        {onRemove && <IconButton size="sm" icon={Trash2} label={`Remove ${path}`} danger onClick={onRemove} />}
      </div>
      {onChange ? (
        <textarea
          ref={area}
          aria-label={`${path} content`}
          spellCheck={false}
          // A text area knows only line feeds, and a script may depend on its line ends.
          value={content.replaceAll('\r\n', '\n')}
          onChange={({ target: { value } }) =>
            onChange(endsLinesWithCrlf(content) ? value.replaceAll('\n', '\r\n') : value)
          }
          className="min-h-0 flex-1 resize-none px-4 py-3 font-mono text-sm leading-5 text-ink"
        />
      ) : (
        <div className="min-h-0 flex-1 overflow-y-auto px-4 pb-4 break-words">
          {hasPreview && !isRaw ? (
            <MarkdownFile content={content} />
          ) : (
            <div className="font-mono text-sm leading-5 text-ink">
              <PlainText text={content} />
            </div>
          )}
        </div>
      )}
    </div>
  );
}

/** Front matter stands apart: as Markdown it would be a rule and one long heading. */
function MarkdownFile({ content }: { content: string }) {
  const front = splitFrontMatter(content);
  return (
    <div className="pt-3">
      {front?.yaml && (
        <div className="mb-4 rounded-md border border-line bg-sunken px-2.5 pb-2.5 font-mono text-sm text-secondary">
          <PlainText text={front.yaml} />
        </div>
      )}
      <DocContent content={front?.body ?? content} compact />
    </div>
  );
}
