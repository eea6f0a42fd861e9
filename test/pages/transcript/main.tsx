/** A transcript alone in a page, for tests and measurements in a real browser. They drive it through `window.transcript`. */
import './main.css';
import type { ComponentProps } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { TabNavContext } from '../../../src/renderer/api/tab-nav';
import { setTokenGetter } from '../../../src/renderer/api/token';
import { ChatPanel } from '../../../src/renderer/chat/chat-panel';
import { applyChatDelta } from '../../../src/renderer/chat/timeline/stream-store';
import { ThemeProvider } from '../../../src/renderer/state/theme';
import { calls, changeable, record, recordingTab } from '../recording';

/**
 * A test's `show` merges its part into these props, so passing only `messages` keeps `agentStatus`
 * as it was.
 */
const { show, useValue } = changeable<ComponentProps<typeof ChatPanel>>({ messages: [], agentStatus: 'idle' });
const transcript = { calls, applyChatDelta, show };

declare global {
  interface Window {
    transcript: typeof transcript;
  }
}
window.transcript = transcript;
// Looks at `window.start` on each call, so a token that is put there later still counts. Without
// one the getter gives null.
setTokenGetter(async () => (window as { start?: { token?: string } }).start?.token ?? null);

const actions = {
  loadOlderHistory: record('loadOlderHistory'),
  onApprovePlan: record('onApprovePlan'),
  onDismissPlan: record('onDismissPlan'),
  // `record` gives back undefined, so this one notes its call and then answers with null itself.
  onRevertMessage: async (...call: unknown[]) => {
    record('onRevertMessage')(...call);
    return null;
  },
  onAnswerQuestions: record('onAnswerQuestions'),
};

/**
 * The actions are spread first: a value that a test shows under the same name replaces the
 * recording one.
 */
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

// Drawn at once instead of in a later task, so the page stands when this module has run.
flushSync(() => createRoot(document.getElementById('root')!).render(<Page />));
