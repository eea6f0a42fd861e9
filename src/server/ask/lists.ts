/** The lists of the team's work that a question asks for. */
import type { Found } from './found';
import type { Question } from './question';
import type { Reach } from './reach';

export interface Lists {
  /** Each with its list's `heading`, which tells the true number. The last of a list may stand for the rest. */
  found: Found[];
  /** What the answer says first, such as that there is nothing. */
  note?: string;
}

/** @public */
export type ListsFor = (reach: Reach, question: Question) => Promise<Lists>;
