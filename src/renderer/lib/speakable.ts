export interface TextRange {
  from: number;
  to: number;
}

/** What dictation needs of a field. Its positions are those of `text`. */
export interface Speakable {
  text(): string;
  selection(): TextRange;
  /** Writes as if typed, without taking the focus, and tells where the words stand. */
  replace(range: TextRange, words: string): TextRange;
  /** The answer puts the range back as it is now, in place of what was written over it. */
  remember(range: TextRange): (written: TextRange) => void;
}

/** Editors of formatted text, by their editable element. They load late, so they sign in here themselves. */
export const speakableEditors = new WeakMap<Element, Speakable>();
