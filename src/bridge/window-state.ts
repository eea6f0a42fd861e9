/** How often the window's place is looked at: nothing tells a page that its window was moved. */
const LOOK_MS = 300;

/**
 * Reports when the window gets or loses the focus and when it has come to rest after a movement. Where it is then,
 * the shell asks the browser.
 */
export function watchWindow(report: (state: { focused?: boolean; moved?: boolean }) => void): void {
  const place = () => [screenX, screenY, outerWidth, outerHeight, document.visibilityState].join();
  let focused = document.hasFocus();
  let rested = place();
  let last = rested;

  function look(): void {
    const now = place();
    const moved = now === last && now !== rested;
    last = now;
    if (moved) {
      rested = now;
      report({ moved });
    }
    // The focus may sit in a frame of the page, whose events the window never sees.
    if (focused !== document.hasFocus()) {
      focused = !focused;
      report({ focused });
    }
  }

  report({ focused });
  setInterval(look, LOOK_MS);
  for (const type of ['focus', 'blur'] as const) window.addEventListener(type, look);
  document.addEventListener('visibilitychange', () => {
    last = place();
    look();
  });
  matchMedia('(display-mode: fullscreen)').addEventListener('change', () => {
    last = place();
    look();
  });
}
