/** The table's entry for a word from outside, which may be any text, "constructor" too. */
export const lookUp = <Value>(table: Record<string, Value>, word: string): Value | undefined =>
  Object.hasOwn(table, word) ? table[word] : undefined;
