/** jsdom lays nothing out, so there nothing ever comes into view. */
if ('document' in globalThis && !('IntersectionObserver' in globalThis)) {
  class IntersectionObserver {
    observe() {}
    unobserve() {}
    disconnect() {}
  }
  Object.assign(globalThis, { IntersectionObserver });
}
