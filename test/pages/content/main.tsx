/** Text and files alone in a page, for tests and measurements in a real browser. They drive it by `window.content`. */
import './main.css';
import type { ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { ArtifactPreview } from '../../../src/renderer/content/files/artifact-preview';
import { Markdown } from '../../../src/renderer/content/markdown/markdown';
import { ThemeProvider } from '../../../src/renderer/state/theme';

const root = createRoot(document.getElementById('root')!);
const show = (view: ReactNode) => flushSync(() => root.render(<ThemeProvider>{view}</ThemeProvider>));

const content = {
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
