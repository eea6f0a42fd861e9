import { plainLetters } from '../../common/names';
import type { IssueRow } from './issue';

const MAX_WORDS = 6;
const MAX_LENGTH = 48;
/** Such as "nuvra/per-9-retry-failed-payouts-3fa9c1". */
export function branchOf({ id, title, linear_key }: Pick<IssueRow, 'id' | 'title' | 'linear_key'>): string {
  const wordsOf = (text: string) =>
    plainLetters(text)
      .replace(/['’]/g, '')
      .match(/[a-z0-9]+/g) ?? [];
  const words = [...wordsOf(linear_key ?? ''), ...wordsOf(title).slice(0, MAX_WORDS)];
  const name = words.join('-').slice(0, MAX_LENGTH).replace(/-$/, '');
  return `nuvra/${name || 'issue'}-${id.slice(-6)}`;
}
