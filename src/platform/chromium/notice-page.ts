import type { NativeNotice } from '../shell';
import type { Pipe, Session } from './pipe';

/** Runs in the page. Settles with what became of the notice. */
const SHOW = `(title, options) => new Promise((resolve) => {
  const notice = new Notification(title, options);
  notice.onclose = notice.onerror = () => resolve('gone');
  notice.onclick = () => {
    resolve('clicked');
    notice.close();
  };
})`;

/**
 * Notices by way of the browser, which shows the system's or its own. They need a page that stays when the windows
 * have gone: a hidden, empty one without the bridge. It lives as long as the browser behind `pipe`.
 */
export function createNoticePage(pipe: Pipe, url: string) {
  let page: Promise<Session | null> = Promise.resolve(null);

  async function create(): Promise<Session> {
    const { targetId } = await pipe.send('Target.createTarget', { url: 'about:blank', hidden: true, background: true });
    const { sessionId } = await pipe.send('Target.attachToTarget', { targetId, flatten: true });
    const session = pipe.session(sessionId);
    const load = () => session.send('Page.navigate', { url }).then(() => session);
    session.on('Inspector.targetCrashed', () => {
      page = load().catch(() => null);
    });
    await session.send('Inspector.enable');
    return load();
  }

  return {
    /** Makes the page unless it is there. The browser does that only while a window is open. */
    ensure(): void {
      page = page.then((session) => session ?? create()).catch(() => null);
    },

    async notify({ title, body, silent, onClick }: NativeNotice): Promise<boolean> {
      const session = await page;
      if (!session) return false;
      const expression = `(${SHOW})(...${JSON.stringify([title, { body, silent }])})`;
      session.send('Runtime.evaluate', { expression, awaitPromise: true }).then(
        ({ result }) => result.value === 'clicked' && onClick?.(),
        () => {},
      );
      return true;
    },
  };
}

export type NoticePage = ReturnType<typeof createNoticePage>;
