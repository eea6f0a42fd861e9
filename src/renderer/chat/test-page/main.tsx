/** A transcript alone in a page, for tests and measurements in a real browser. They drive it through `window.transcript`. */
import './main.css';
import type { ComponentProps } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { TabNavContext } from '../../api/tab-nav';
import { ThemeProvider } from '../../shell/theme';
import { calls, changeable, record, recordingTab } from '../../test-page.test-kit';
import { ChatPanel } from '../chat-panel';
import { applyChatDelta } from '../stream-store';

const { show, useValue } = changeable<ComponentProps<typeof ChatPanel>>({ messages: [], agentStatus: 'idle' });
const transcript = { calls, applyChatDelta, show };

declare global {
  interface Window {
    transcript: typeof transcript;
  }
}
window.transcript = transcript;

const actions = {
  loadOlderHistory: record('loadOlderHistory'),
  onApprovePlan: record('onApprovePlan'),
  onDismissPlan: record('onDismissPlan'),
  onAnswerQuestions: record('onAnswerQuestions'),
};

function Page() {
  return (
    <ThemeProvider>
      <TabNavContext value={recordingTab}>
        <div className="flex h-dvh flex-col bg-page">
          <ChatPanel {...actions} {...useValue()} />
        </div>
      </TabNavContext>
    </ThemeProvider>
  );
}

flushSync(() => createRoot(document.getElementById('root')!).render(<Page />));
