let collator: Intl.Collator | undefined;

/**
 * The order of names in lists for people, with "Step 10" after "Step 2". Its tables are made for the first comparison, as
 * every start would wait for them.
 */
export function compareNames(a: string, b: string): number {
  collator ??= new Intl.Collator(undefined, { numeric: true });
  return collator.compare(a, b);
}

/** Letters that aren't a plain one with a mark. */
const LETTERS: Record<string, string> = { ß: 'ss', æ: 'ae', œ: 'oe', ø: 'o', ł: 'l', đ: 'd', ı: 'i' };

/** On Latin, Greek, Cyrillic, Hebrew and Arabic letters. In other scripts, marks are vowels. */
const MARKS = /[\u0300-\u036f\u0591-\u05c7\u064b-\u065f\u0670]/g;

/** In small letters without marks, as people type who look for something: "grosse" for "Größe". */
export const plainLetters = (text: string): string =>
  text
    .normalize('NFKD')
    .replace(MARKS, '')
    .toLowerCase()
    .replace(/[ßæœøłđı]/g, (letter) => LETTERS[letter]!);

/** The first names of a list, and how many more it has. */
export const nameSome = (names: string[], max = 5): string =>
  names.slice(0, max).join(', ') + (names.length > max ? ` and ${names.length - max} more` : '');

/** Tells of a name whether several of these people have it, so that it alone doesn't say who is meant. */
export function sharedNames(people: readonly { name: string }[]): (name: string) => boolean {
  const [once, again] = [new Set<string>(), new Set<string>()];
  for (const name of people.map(({ name }) => plainLetters(name.trim()))) (once.has(name) ? again : once).add(name);
  return (name) => again.has(plainLetters(name.trim()));
}
