/** Text and files alone in a page, for tests and measurements in a real browser. They drive it by `window.content`. */
import './main.css';
import type { ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { ArtifactPreview } from '../../../src/renderer/content/files/artifact-preview';
import { Markdown } from '../../../src/renderer/content/markdown/markdown';
import { LongList } from '../../../src/renderer/kit/long-list';
import { PageRows } from '../../../src/renderer/kit/page-rows';
import { ThemeProvider } from '../../../src/renderer/state/theme';

const root = createRoot(document.getElementById('root')!);
const show = (view: ReactNode) => flushSync(() => root.render(<ThemeProvider>{view}</ThemeProvider>));

const ROW_HEIGHT = 40;

/** Every tenth row is higher than was guessed, and a part of each can't be seen. */
const row = (n: number) => (
  <div className="flex gap-2" style={{ height: n % 10 ? ROW_HEIGHT : 3 * ROW_HEIGHT }}>
    <span>
      Row <b>{n}</b> of many
    </span>
    <span>Idle</span>
    <span className="hidden">Secret</span>
  </div>
);
const numbers = (count: number) => Array.from({ length: count }, (_, n) => n);

const content = {
  /** A list that scrolls with its page, or in a box of its own. */
  showRows: (kind: 'page' | 'box', count: number) =>
    show(
      kind === 'box' ? (
        <LongList count={count} rowHeight={() => ROW_HEIGHT} rowKey={String} className="h-150">
          {(n) => row(10 * n + 1)}
        </LongList>
      ) : (
        <div className="h-150 overflow-y-auto">
          <PageRows rows={numbers(count)} rowKey={String} rowHeight={ROW_HEIGHT}>
            {row}
          </PageRows>
        </div>
      ),
    ),
  /** Far down a list. */
  showTextInList: (text: string) =>
    show(
      <div className="h-150 overflow-y-auto">
        <PageRows rows={numbers(200)} rowKey={String} rowHeight={ROW_HEIGHT}>
          {(n) => (n === 150 ? <Markdown content={text} /> : row(n))}
        </PageRows>
      </div>,
    ),
  showText: (text: string) => show(<Markdown content={text} />),
  showFile: (name: string, text: string) =>
    show(
      <ArtifactPreview name={name} sizeBytes={1} blob={new Blob([text])} downloading={false} onDownload={() => {}} />,
    ),
};

declare global {
  interface Window {
    content: typeof content;
  }
}
window.content = content;
