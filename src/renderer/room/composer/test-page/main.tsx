/** A composer alone in a page, for tests in a real browser. They drive it through `window.composer`. */
import './main.css';
import { type ComponentProps, createRef, useSyncExternalStore } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import type { AuthState } from '../../../../common/desktop';
import { TabNavContext } from '../../../api/tab-nav';
import { AuthProvider } from '../../../shell/auth';
import { applyStoredTheme, ThemeProvider } from '../../../shell/theme';
import { PloveInput, type PloveInputHandle } from '../plove-input';
import { slashCommandsFor } from '../slash-commands';

/**
 * Each prop is optional here, so a test names just the ones it cares about.
 */
type Props = Partial<ComponentProps<typeof PloveInput>>;

declare global {
  interface Window {
    composer: typeof composer;
    /** What the test puts there before the page loads. */
    start: { auth: AuthState; props: Props };
  }
}

/**
 * Each entry is the callback's name followed by its arguments, so a call `navigate('/x')` is kept
 * as `['navigate', '/x']`. Entries stand in the order of the calls.
 */
const calls: [name: string, ...args: unknown[]][] = [];
const record =
  (name: string) =>
  (...args: unknown[]) => {
    calls.push([name, ...args]);
  };

/**
 * Read once, while the module loads, so `window.start` has to be set before this script runs.
 */
let props: Props = window.start.props;
const listeners = new Set<() => void>();
const handle = createRef<PloveInputHandle>();
const composer = {
  calls,
  handle,
  // Merges into the current props, so a key left out keeps its last value. The new object is what
  // tells `useSyncExternalStore` that something changed, and `flushSync` has the page redrawn
  // before this returns, so a test can look at the DOM straight away.
  show(change: Props) {
    props = { ...props, ...change };
    flushSync(() => {
      for (const listener of listeners) listener();
    });
  },
};
window.composer = composer;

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
/**
 * Without a catalog this gives the app's own commands plus `context` and `compact`. The fallback's
 * `clear` is dropped there as a duplicate.
 */
const commands = slashCommandsFor('claude-code');
const onSend = record('send');
const onTyping = record('typing');
const onTypingStop = record('typing-stop');

function Page() {
  const shown = useSyncExternalStore(
    (listener) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    () => props,
  );
  // The props of the test are spread last, so an `onSend` given there replaces the recorder and
  // its calls no longer reach `calls`.
  return (
    <div className="flex h-dvh flex-col justify-end bg-page px-5 pb-5">
      <div className="mx-auto w-full max-w-[896px]">
        <PloveInput
          ref={handle}
          onSend={onSend}
          onTyping={onTyping}
          onTypingStop={onTypingStop}
          slashCommands={shown.enableFormatting ? undefined : commands}
          {...shown}
        />
      </div>
    </div>
  );
}

applyStoredTheme();
createRoot(document.getElementById('root')!).render(
  <ThemeProvider>
    <AuthProvider initial={window.start.auth}>
      <TabNavContext value={nav}>
        <Page />
      </TabNavContext>
    </AuthProvider>
  </ThemeProvider>,
);
