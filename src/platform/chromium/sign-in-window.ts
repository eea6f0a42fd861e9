import { isSameOrigin } from '../same-origin';
import type { Pipe } from './pipe';

export interface SignInWindowOptions {
  /** The sign-in page. Its random state also tells the window from the browser's other targets. */
  url: string;
  serverOrigin: string;
  scheme: string;
  isDev?: boolean;
  onLink(link: string): void;
  /** The page leads to another site. */
  onLeave(url: string): void;
}

const SIZE = { width: 520, height: 720 };
const NO_BROWSER_MENU = "addEventListener('contextmenu', (event) => event.preventDefault())";

/** The server's sign-in pages in an app window without the bridge, for systems that hand our links to nobody. */
export function createSignInWindow({ url, serverOrigin, scheme, isDev, onLink, onLeave }: SignInWindowOptions) {
  const { href, origin } = new URL(url);
  let isClosed = false;
  let closeTarget = () => {};

  function close(): void {
    isClosed = true;
    closeTarget();
  }

  async function place(pipe: Pipe, targetId: string): Promise<void> {
    const { windowId, bounds } = await pipe.send('Browser.getWindowForTarget', { targetId });
    const { left = 0, width = SIZE.width } = bounds;
    const centred = left + Math.round((width - SIZE.width) / 2);
    await pipe.send('Browser.setWindowBounds', { windowId, bounds: { left: centred, ...SIZE } });
  }

  return {
    url: href,
    close,

    /** The browser has made the window, which waits for its start. */
    attach(pipe: Pipe, sessionId: string, targetId: string): void {
      const session = pipe.session(sessionId);
      const ignore = () => {};
      closeTarget = () => void pipe.send('Target.closeTarget', { targetId }).catch(ignore);

      // No request is made for such a link, so only this event tells of it.
      session.on('Page.frameRequestedNavigation', ({ frameId, url: link }) => {
        if (isClosed || frameId !== targetId || !link.startsWith(`${scheme}://`)) return;
        close();
        onLink(link);
      });
      session.on('Fetch.requestPaused', ({ requestId, request, frameId }) => {
        if (frameId !== targetId || [origin, serverOrigin].some((own) => isSameOrigin(request.url, own))) {
          session.send('Fetch.continueRequest', { requestId }).catch(ignore);
          return;
        }
        session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).catch(ignore);
        onLeave(request.url);
      });
      void Promise.allSettled([
        session.send('Page.enable'),
        session.send('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }] }),
        isDev || session.send('Page.addScriptToEvaluateOnNewDocument', { source: NO_BROWSER_MENU }),
        session.send('Runtime.runIfWaitingForDebugger'),
        place(pipe, targetId),
      ]);
    },
  };
}

export type SignInWindow = ReturnType<typeof createSignInWindow>;
