let collator: Intl.Collator | undefined;

/** The order of names for people. Its tables are made for the first comparison, as every start would wait for them. */
export function compareNames(a: string, b: string): number {
  collator ??= new Intl.Collator();
  return collator.compare(a, b);
}
