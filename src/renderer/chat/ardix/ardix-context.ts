import { listen } from '../../lib/listen';
import { readStoredRecord, removeStored, writeStored } from '../../lib/page-storage';

/** Something on the screen that a person wants to ask Ardix about. */
export interface ArdixContext {
  kind: 'room' | 'issue' | 'selection';
  title: string;
  snippet: string;
  href?: string | null;
  roomId?: string | null;
  issueId?: string;
}

const ARDIX_CONTEXT_KEY = 'ardix-ask-context';
const ARDIX_CONTEXT_EVENT = 'ardix-context';

/**
 * Hands it to whoever takes it, and tells whether somebody has: a screen that is open hears of it, one that opens later
 * finds it stored.
 */
export function setArdixContext(context: ArdixContext): boolean {
  writeStored(ARDIX_CONTEXT_KEY, JSON.stringify(context), 'session');
  return !window.dispatchEvent(new CustomEvent(ARDIX_CONTEXT_EVENT, { detail: context, cancelable: true }));
}

/** The stored context, which no other screen finds afterwards. */
export function takeArdixContext(): ArdixContext | null {
  const stored = readStoredRecord(ARDIX_CONTEXT_KEY, 'session');
  removeStored(ARDIX_CONTEXT_KEY, 'session');
  const isContext = typeof stored?.title === 'string' && typeof stored.snippet === 'string';
  return isContext ? (stored as unknown as ArdixContext) : null;
}

/** Hears of each context that is handed over, until the answer is called. The handler says whether it takes it. */
export const onArdixContext = (handler: (context: ArdixContext) => boolean): (() => void) =>
  listen(window, {
    [ARDIX_CONTEXT_EVENT](event: CustomEvent<ArdixContext | null>) {
      if (event.detail && handler(event.detail)) event.preventDefault();
    },
  });
