/** Of the sound that the pages send: mono, signed 16-bit little-endian samples. */
export const SAMPLE_RATE = 16_000;
export const BYTES_PER_MS = (2 * SAMPLE_RATE) / 1000;

/** Where a recogniser reports. */
export interface Speech {
  /** The current phrase so far. */
  partial(text: string): void;
  /** A finished phrase. */
  final(text: string): void;
  /** Recognition broke off; the sentence is for the person. */
  fail(sentence: string): void;
}

/** The recogniser of one dictation. */
export interface Listener {
  /** Takes whole samples. */
  hear(samples: Buffer): void;
  /** Resolves once the last words, or a failure, have been reported. */
  finish(): Promise<void>;
  /** Ends its process and its requests. */
  close(): void;
}
