import { ArrowLeft, Check, ChevronRight, Copy, FileText, WrapText } from 'lucide-react';
import { Fragment, useMemo } from 'react';
import type { WorkspaceFile } from '../../../common/worker';
import { CodeLines } from '../../content/code/code-lines';
import { artifactExtension, highlightLanguageFor } from '../../content/code/highlight-language';
import { FileGlyph } from '../../content/files/file-glyph';
import { Markdown } from '../../content/markdown/markdown';
import { DOCUMENT_BUDGET } from '../../content/markdown/markdown-budget';
import { Badge } from '../../kit/badge';
import { IconButton } from '../../kit/icon-button';
import { Segmented } from '../../kit/segmented';
import { formatBytes } from '../../lib/format-bytes';
import { baseName, parentDirs } from '../../lib/paths';
import { withoutTerminalCodes } from '../../lib/terminal-codes';
import { useCopy } from '../../lib/use-copy';
import { languageLabel } from './language-label';
import { PanelHint, PanelMessage, PanelSpinner } from './panel-message';

const VIEWS = [
  { value: 'preview', label: 'Preview' },
  { value: 'source', label: 'Source' },
] as const;

const isMarkdown = (path: string) => ['md', 'mdx', 'markdown'].includes(artifactExtension(path));

/** How the person reads files; it carries over from one to the next. */
export interface FileReading {
  wrap: boolean;
  view: 'preview' | 'source';
}

interface Props {
  path: string | null;
  file: WorkspaceFile | null;
  loading: boolean;
  error: string;
  reading: FileReading;
  onReading: (reading: FileReading) => void;
  /** Only where this pane covers the tree. */
  onBack?: () => void;
  onShowFolder: (path: string) => void;
}

export function FilePane({ path, file, loading, error, reading, onReading, onBack, onShowFolder }: Props) {
  const [copied, copy] = useCopy();
  const text = file?.content ?? null;
  const lines = useMemo(() => (text ? text.split('\n').length : 0), [text]);
  if (path === null) {
    return (
      <PanelHint icon={FileText} title="No file open">
        Choose a file in the explorer. Source opens here with line numbers.
      </PanelHint>
    );
  }
  const language = languageLabel(highlightLanguageFor(path));
  return (
    <>
      <header className="@container flex h-10 shrink-0 items-center gap-1.5 border-b border-line pr-2 pl-3">
        {onBack && <IconButton icon={ArrowLeft} size="sm" label="Back to files" className="-ml-1.5" onClick={onBack} />}
        <FileGlyph name={path} />
        <div className="flex min-w-0 flex-1 items-center gap-0.5 overflow-hidden text-ui">
          {parentDirs(path).map((dir) => (
            <Fragment key={dir}>
              <button
                type="button"
                title={`Show ${dir} in the tree`}
                onClick={() => onShowFolder(dir)}
                className="h-7 shrink-[1000] truncate text-muted -outline-offset-2 hover:text-ink"
              >
                {baseName(dir)}
              </button>
              <ChevronRight size={12} strokeWidth={2} className="shrink-0 text-faint" />
            </Fragment>
          ))}
          <h3 className="truncate font-medium text-ink">{baseName(path)}</h3>
        </div>
        {text !== null && (
          <>
            {language && <Badge className="@max-md:hidden">{language}</Badge>}
            {isMarkdown(path) && (
              <Segmented
                label="View"
                options={VIEWS}
                value={reading.view}
                onChange={(view) => onReading({ ...reading, view })}
              />
            )}
            <IconButton
              icon={WrapText}
              size="sm"
              label={reading.wrap ? "Don't wrap lines" : 'Wrap lines'}
              aria-pressed={reading.wrap}
              onClick={() => onReading({ ...reading, wrap: !reading.wrap })}
            />
            <IconButton icon={copied ? Check : Copy} size="sm" label="Copy file" onClick={() => copy(text)} />
          </>
        )}
      </header>
      <div className="relative min-h-0 flex-1">
        {error && <PanelMessage tone="danger">{error}</PanelMessage>}
        {file && <FileBody key={path} file={file} {...reading} />}
        {loading && (
          <div className="pointer-events-none absolute inset-0">
            <PanelSpinner />
          </div>
        )}
      </div>
      {file && text !== null && (
        <footer className="flex h-7 shrink-0 items-center gap-3 border-t border-line px-3 text-xs whitespace-nowrap text-muted tabular-nums">
          {language && <span>{language}</span>}
          <span>
            {lines.toLocaleString()} line{lines === 1 ? '' : 's'}
          </span>
          <span>{formatBytes(file.sizeBytes)}</span>
          {file.truncated && <span className="ml-auto text-warning-text">Showing first 512 KB</span>}
        </footer>
      )}
    </>
  );
}

function FileBody({ file, wrap, view }: FileReading & { file: WorkspaceFile }) {
  const { path, content, imageDataUrl, binary, truncated, sizeBytes } = file;
  if (imageDataUrl) {
    return (
      <div className="flex size-full items-center justify-center bg-[repeating-conic-gradient(var(--color-control)_0_25%,transparent_0_50%)] bg-size-[16px_16px] p-4">
        <img src={imageDataUrl} alt={baseName(path)} className="max-h-full max-w-full object-contain" />
      </div>
    );
  }
  if (!content) {
    const whyNot = truncated ? `Too large to preview (${formatBytes(sizeBytes)}).` : 'Binary file — not shown.';
    return <PanelMessage>{binary ? whyNot : 'Empty file.'}</PanelMessage>;
  }
  if (!isMarkdown(path) || view === 'source') {
    return <CodeLines text={withoutTerminalCodes(content)} language={highlightLanguageFor(path)} wrap={wrap} />;
  }
  return (
    <div className="h-full overflow-auto">
      <div className="mx-auto max-w-3xl px-5 py-4">
        <Markdown byAgent content={content} budget={DOCUMENT_BUDGET} className="text-base leading-[21px]" />
      </div>
    </div>
  );
}
