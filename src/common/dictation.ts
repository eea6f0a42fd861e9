/** Voice typing, on the namespace "/dictation". */

/** How long a page waits for the last words after "dictation-finishing". */
export const FINISHING_MS = 10_000;

export interface DictationClientEvents {
  /** Sound recorded while connecting comes before it. */
  'dictation-start': () => void;
  /** Base64 of 16 kHz mono signed 16-bit little-endian samples. */
  'dictation-audio': (block: { audio: string }) => void;
  /** The person is done: the last words, then the end. */
  'dictation-stop': () => void;
  'dictation-abort': () => void;
}

export interface DictationServerEvents {
  /** The current phrase so far. */
  'dictation-partial': (speech: { text: string }) => void;
  /** A finished phrase; it replaces the partial one. */
  'dictation-final': (speech: { text: string }) => void;
  /** No more sound is taken, and the last words are being recognised. */
  'dictation-finishing': () => void;
  'dictation-error': (failure: { message: string }) => void;
  'dictation-ended': () => void;
}
