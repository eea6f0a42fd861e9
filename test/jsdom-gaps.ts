import { afterEach } from 'vitest';

/** jsdom lays nothing out, so there nothing ever comes into view. */
if ('document' in globalThis && !('IntersectionObserver' in globalThis)) {
  class IntersectionObserver {
    observe() {}
    unobserve() {}
    disconnect() {}
  }
  Object.assign(globalThis, { IntersectionObserver });
}

// What one test has typed isn't there in the next.
afterEach(() => {
  if (typeof window === 'undefined') return;
  window.dispatchEvent(new Event('pagehide'));
  for (const key of Object.keys(localStorage).filter((key) => key.startsWith('nuvra:draft:'))) {
    localStorage.removeItem(key);
    window.dispatchEvent(new StorageEvent('storage', { key }));
  }
});
