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
/** Runs in the page, which has no bridge to hold back the browser's menu and the keys of its developer tools. */
const RESTRAIN_BROWSER = `
addEventListener('contextmenu', (event) => event.preventDefault());
addEventListener('keydown', (event) => {
  const isChord = (event.ctrlKey && event.shiftKey) || (event.metaKey && event.altKey);
  if (event.key === 'F12' || (isChord && /^Key[IJC]$/.test(event.code))) event.preventDefault();
});`;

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
        // The first page may be there already.
        isDev ||
          session.send('Page.addScriptToEvaluateOnNewDocument', { source: RESTRAIN_BROWSER, runImmediately: true }),
        session.send('Runtime.runIfWaitingForDebugger'),
        place(pipe, targetId),
      ]);
    },
  };
}

export type SignInWindow = ReturnType<typeof createSignInWindow>;
