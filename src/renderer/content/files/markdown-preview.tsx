import { useState } from 'react';
import { Paper } from '../../kit/paper';
import { ScrollBox } from '../../kit/scroll-box';
import { Segmented } from '../../kit/segmented';
import { CodeView } from '../code/code-view';
import { Markdown } from '../markdown/markdown';
import { DOCUMENT_BUDGET } from '../markdown/markdown-budget';

const VIEWS = [
  { value: 'preview', label: 'Preview' },
  { value: 'raw', label: 'Raw' },
] as const;

export function MarkdownPreview({ text }: { text: string }) {
  const [view, setView] = useState<'preview' | 'raw'>('preview');
  return (
    <div className="flex h-full flex-col">
      <div className="flex justify-end border-b border-line px-3 py-1.5">
        <Segmented label="View" value={view} options={VIEWS} onChange={setView} />
      </div>
      <div className="min-h-0 flex-1">
        {view === 'preview' ? (
          <ScrollBox className="h-full">
            <Paper className="mx-auto max-w-[780px] px-6 py-5">
              <Markdown byAgent content={text} budget={DOCUMENT_BUDGET} className="text-base leading-[21px]" />
            </Paper>
          </ScrollBox>
        ) : (
          <CodeView text={text} language="markdown" />
        )}
      </div>
    </div>
  );
}
