/** Voice typing, on the namespace "/dictation". */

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
  'dictation-error': (failure: { message: string }) => void;
  'dictation-ended': () => void;
}
