/** A transcript alone in a page, for tests and measurements in a real browser. They drive it through `window.transcript`. */
import './main.css';
import { type ComponentProps, useSyncExternalStore } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { TabNavContext } from '../../api/tab-nav';
import { ThemeProvider } from '../../shell/theme';
import { ChatPanel } from '../chat-panel';
import { applyChatDelta } from '../stream-store';

type PanelProps = ComponentProps<typeof ChatPanel>;

let props: PanelProps = { messages: [], agentStatus: 'idle' };
const listeners = new Set<() => void>();

const calls: [name: string, ...args: unknown[]][] = [];
const record =
  (name: string) =>
  (...args: unknown[]) => {
    calls.push([name, ...args]);
  };

const actions = {
  loadOlderHistory: record('loadOlderHistory'),
  onApprovePlan: record('onApprovePlan'),
  onDismissPlan: record('onDismissPlan'),
  onAnswerQuestions: record('onAnswerQuestions'),
};

const transcript = {
  calls,
  applyChatDelta,
  /** Changes what the panel is given, and has it drawn when this returns. */
  show(change: Partial<PanelProps>) {
    props = { ...props, ...change };
    flushSync(() => {
      for (const listener of listeners) listener();
    });
  },
};

declare global {
  interface Window {
    transcript: typeof transcript;
  }
}
window.transcript = transcript;

const nav = {
  tabId: 't',
  href: '/room/r',
  pathname: '/room/r',
  search: '',
  params: {},
  canGoBack: false,
  canGoForward: false,
  navigate: record('navigate'),
  back: record('back'),
  forward: record('forward'),
  reload: record('reload'),
  openTab: record('openTab'),
  openWindow: record('openWindow'),
};

function Page() {
  const shown = useSyncExternalStore(
    (listener) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    () => props,
  );
  return (
    <ThemeProvider>
      <TabNavContext value={nav}>
        <div className="flex h-dvh flex-col bg-page">
          <ChatPanel {...actions} {...shown} />
        </div>
      </TabNavContext>
    </ThemeProvider>
  );
}

flushSync(() => createRoot(document.getElementById('root')!).render(<Page />));
