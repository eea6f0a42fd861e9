import type { IssueRow } from './issue';

const MAX_WORDS = 6;
const MAX_LENGTH = 48;
/** Those that aren't a plain letter with a mark. */
const LETTERS: Record<string, string> = { ß: 'ss', æ: 'ae', œ: 'oe', ø: 'o', ł: 'l', đ: 'd' };

/** Such as "nuvra/per-9-retry-failed-payouts-3fa9c1". */
export function branchOf({ id, title, linear_key }: Pick<IssueRow, 'id' | 'title' | 'linear_key'>): string {
  const wordsOf = (text: string) =>
    text
      .normalize('NFKD')
      .replace(/[\p{M}'’]/gu, '')
      .toLowerCase()
      .replace(/[ßæœøłđ]/g, (letter) => LETTERS[letter]!)
      .match(/[a-z0-9]+/g) ?? [];
  const words = [...wordsOf(linear_key ?? ''), ...wordsOf(title).slice(0, MAX_WORDS)];
  const name = words.join('-').slice(0, MAX_LENGTH).replace(/-$/, '');
  return `nuvra/${name || 'issue'}-${id.slice(-6)}`;
}
