/*
 * Draws the signed-out window and starts the sign-in, which ends outside of it. Both the main
 * button and the smaller one go through the same action, whose pending flag makes both busy and
 * whose success turns the screen to waiting. Errors from three sources share one banner: a failed
 * opening, a failed switch of server, and messages pushed by the desktop side. Only a pushed
 * message ends the waiting.
 */
import { ExternalLink, LoaderCircle } from 'lucide-react';
import { useEffect, useState } from 'react';
import { desktop } from '../api/platform';
import { Banner } from '../kit/banner';
import { PloveLogo, PRODUCT_DISPLAY_NAME } from '../kit/brand/logo';
import { Meadow } from '../kit/brand/meadow';
import { Button } from '../kit/button';
import { cleanIpcError } from '../lib/clean-ipc-error';
import { cn } from '../lib/cn';
import { useAction } from '../lib/use-action';

/**
 * The negative margin takes back what the padding adds, so the area to click grows while the line
 * keeps its height.
 */
const LINK = '-my-1.25 py-1.25 text-accent-text underline-offset-2 hover:underline';

/** Whose server this is, and the way back to the one that the app brings itself. */
function NamedServer({ onError }: { onError: (message: string) => void }) {
  // A failure is handed up to the screen, which shows it in its own banner; nothing is drawn here
  // for it.
  const leave = () => desktop.switchToOwnServer().catch((failure) => onError(cleanIpcError(failure)));
  return (
    <p className="mt-4 text-ui text-muted">
      You sign in to <span className="text-ink">{new URL(desktop.launch.serverUrl).host}</span>.{' '}
      <button type="button" onClick={leave} className={LINK}>
        Use this computer’s own server
      </button>
    </p>
  );
}

/** What a window shows while nobody is signed in. The sign-in itself happens in the browser and arrives as a push. */
export function SignInScreen() {
  // Each opening ends the one before: of a double click's two tabs, the first would fail.
  const { run, pending: opening, error, setError } = useAction();
  // Kept apart from the pending flag, which covers just the call that opens the browser; this one
  // lasts on while the person is busy there.
  const [waiting, setWaiting] = useState(false);

  // The arrow returns what onError returns, so React takes that as the cleanup of the
  // subscription.
  useEffect(
    () =>
      desktop.auth.onError((message) => {
        // Back to the first label, as the tab in the browser is of no more use; the message then
        // says why.
        setWaiting(false);
        setError(message);
      }),
    [setError],
  );

  // Waiting is set by the callback and not right at the click, so the hint about an opened tab
  // doesn't come ahead of the opening. A new run also clears the error of the last one.
  const signIn = () => run(desktop.auth.signIn, () => setWaiting(true));

  return (
    <main className="relative flex h-dvh flex-col items-center overflow-hidden bg-page">
      <div className="desktop-drag h-10 w-full shrink-0" />
      <Meadow className="[@media(max-height:719px)]:hidden" />
      <div className="relative flex w-full max-w-[340px] flex-col items-center pt-[21vh] text-center">
        <PloveLogo size={44} priority />
        <h1 className="mt-6 text-2xl font-semibold text-ink">Welcome to {PRODUCT_DISPLAY_NAME}</h1>
        <p className="mt-2 text-md text-muted">
          Your sessions, issues, and swarms — with local agents running right on this computer.
        </p>
        <Button
          variant="primary"
          icon={waiting ? LoaderCircle : undefined}
          className={cn('mt-7 h-10 w-full text-md', waiting && '[&>svg]:animate-spin')}
          busy={opening}
          onClick={signIn}
        >
          {waiting ? 'Waiting for your browser…' : 'Continue in browser'}
          {!waiting && <ExternalLink size={14} />}
        </Button>
        {waiting && (
          <p className="mt-4 text-ui text-muted">
            Finish signing in in the browser tab we opened.{' '}
            <Button
              variant="ghost"
              busy={opening}
              onClick={signIn}
              className={cn(LINK, 'h-auto px-0 font-normal hover:bg-transparent hover:text-accent-text')}
            >
              Open it again
            </Button>
          </p>
        )}
        {desktop.launch.isOwnServer === false && <NamedServer onError={setError} />}
        {error && (
          <Banner tone="danger" className="mt-4 w-full text-left">
            {error}
          </Banner>
        )}
      </div>
    </main>
  );
}
