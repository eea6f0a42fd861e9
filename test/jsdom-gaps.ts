/** What a window has and jsdom's lacks. */
import { ReadableStream } from 'node:stream/web';
import { afterEach } from 'vitest';

if ('document' in globalThis) {
  /** jsdom lays nothing out, so there nothing ever comes into view. */
  class IntersectionObserver {
    observe() {}
    unobserve() {}
    disconnect() {}
  }
  for (const [name, value] of Object.entries({ IntersectionObserver, ReadableStream }))
    if (!(name in globalThis)) Object.assign(globalThis, { [name]: value });
  /** It draws nothing either, and jsdom's own prints a line each time. */
  HTMLCanvasElement.prototype.getContext = () => null;
}

// What one test has typed isn't there in the next, whether it was stored or not.
afterEach(() => {
  if (typeof window === 'undefined') return;
  window.dispatchEvent(new Event('pagehide'));
  for (const key of Object.keys(localStorage).filter((key) => key.startsWith('nuvra:draft:')))
    localStorage.removeItem(key);
  window.dispatchEvent(new StorageEvent('storage', { key: null }));
});
