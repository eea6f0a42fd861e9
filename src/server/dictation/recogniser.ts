import { perServer } from '../core/per-server';

export interface Speech {
  /** The current phrase so far. */
  partial(text: string): void;
  /** A finished phrase. */
  final(text: string): void;
  /** Recognition broke off; the sentence is for the person. */
  fail(sentence: string): void;
}

/** One person speaking. */
export interface Listener {
  /** 16 kHz mono signed 16-bit little-endian samples. */
  hear(samples: Buffer): void;
  /** Tells the last words and then resolves. */
  finish(): Promise<void>;
  /** Nobody wants to hear more. */
  close(): void;
}

/** What turns speech into text. Without it people are told that this server has none. */
export const recogniser = perServer<{ listen: ((speech: Speech) => Listener) | null }>(() => ({ listen: null }));
