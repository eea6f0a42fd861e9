/** A composer alone in a page, for tests in a real browser. They drive it through `window.composer`. */
import './main.css';
import { type ComponentProps, createRef } from 'react';
import { createRoot } from 'react-dom/client';
import type { AuthState } from '../../../src/common/desktop';
import { TabNavContext } from '../../../src/renderer/api/tab-nav';
import { PloveInput, type PloveInputHandle } from '../../../src/renderer/room/composer/plove-input';
import { slashCommandsFor } from '../../../src/renderer/room/composer/slash-commands';
import { PushToTalkHost } from '../../../src/renderer/shell/push-to-talk/push-to-talk-host';
import { AuthProvider } from '../../../src/renderer/state/auth';
import { applyStoredTheme, ThemeProvider } from '../../../src/renderer/state/theme';
import { calls, changeable, record, recordingTab } from '../recording';

type Props = Partial<ComponentProps<typeof PloveInput>>;

declare global {
  interface Window {
    composer: typeof composer;
    /** What the test puts there before the page loads. */
    start: { auth: AuthState; props: Props };
  }
}

/**
 * Its `current` is null until React has mounted the composer.
 */
const handle = createRef<PloveInputHandle>();
/**
 * `window.start` is read as soon as this module loads, so it must be there by then; setting it
 * later changes nothing, and `show` is the way to change the props.
 */
const { show, useValue } = changeable<Props>(window.start.props);
const composer = { calls, handle, show };
window.composer = composer;

/**
 * These stand outside the component, so each render passes the same list and the same functions.
 */
const commands = slashCommandsFor('claude-code');
const onSend = record('send');
const onTyping = record('typing');
const onTypingStop = record('typing-stop');

/**
 * `shown` is spread last, so whatever the test gives wins over the props above it, even an
 * explicit `undefined`. With `enableFormatting` the composer gets no slash commands, unless
 * `shown` brings `slashCommands` of its own.
 */
function Page() {
  const shown = useValue();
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
// The push-to-talk host stands beside the page but inside the same providers, so both see one
// theme, one signed-in person and one tab.
createRoot(document.getElementById('root')!).render(
  <ThemeProvider>
    <AuthProvider initial={window.start.auth}>
      <TabNavContext value={recordingTab}>
        <Page />
        <PushToTalkHost />
      </TabNavContext>
    </AuthProvider>
  </ThemeProvider>,
);
