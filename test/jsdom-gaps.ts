/** What a window has and jsdom's lacks. */
import { ReadableStream } from 'node:stream/web';

if ('document' in globalThis) {
  /** jsdom lays nothing out, so there nothing ever comes into view. */
  class IntersectionObserver {
    observe() {}
    unobserve() {}
    disconnect() {}
  }
  for (const [name, value] of Object.entries({ IntersectionObserver, ReadableStream }))
    if (!(name in globalThis)) Object.assign(globalThis, { [name]: value });
}
