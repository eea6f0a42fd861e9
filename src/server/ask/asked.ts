/** What a question asks, as its words tell. */
import type { SearchIndex } from '../search/search-index';
import type { Span } from './time-span';

/** One thing that a question speaks of. */
export interface Concept {
  word: string;
  weight: number;
  isLight: boolean;
  /** The stems that stand for it, and how well. */
  forms: Map<string, number>;
  /** Whether anything in the workspace holds the word itself. */
  isKnown: boolean;
  /** A proper name, which nothing else can stand for. */
  isName: boolean;
  /** It is a name that people here use. What others are called may go by another word here. */
  isOwnName: boolean;
  /** It says what is done or how a thing is, which many words can say. */
  isTold: boolean;
  /** No word of English, and so perhaps the beginning of one, as "repo". */
  isCut: boolean;
  /** A word of English, and so hardly a slip of another. */
  isWord: boolean;
  personId?: string;
  /** In "Where did Tom put it?" Tom, who may tell it without an "I". */
  isDoer?: boolean;
  /** In "Tom's address" the address, which is all that is asked for. */
  isAttribute: boolean;
  /** Known words that it may be a slip of, and the parts of a compound. */
  near(): Promise<string[]>;
  /** In "the wifi password", the password's wifi: without it another password is meant. */
  of?: Concept;
}

/** What a text holds, for looking concepts up in it. */
export interface Read {
  /** Each with a word that has it. */
  stems: Map<string, string>;
  /** All its words, the small ones too, and each with the one before it. */
  words: Set<string>;
}

/** What kind of thing the answer is. */
export type Wanted = 'time' | 'number' | 'person' | 'place' | 'reason' | 'presence';

export interface Asked {
  /** Of the words that are searched for. */
  concepts: Concept[];
  /** Of the question before, on which this one goes on. */
  carried: Concept[];
  /** It asks the same as the question before, of something else. */
  asksTheSame: boolean;
  /** Whether it names itself what it is about, as "Until when?" doesn't. */
  hasSubject: boolean;
  conceptOf(word: string): Concept;
  wanted?: Wanted;
  /** The time of which it asks how things were. */
  span?: Span;
  /** The time that it names, whatever it asks of it. */
  named?: Span;
  /** Where that is a month, its name. */
  month?: string;
  /** It asks when something happened. */
  isPast: boolean;
  /** It asks whether something is so, which nothing else tells. */
  isYesNo: boolean;
  /** It asks why something isn't so, which a text may merely say again. */
  isNegated: boolean;
  /** It asks how things are by now. */
  asksNow: boolean;
  /** It asks who did a thing, so that very deed must be told. */
  asksDoer: boolean;
  /** What was answered just before, as mere letters. */
  answered?: string;
  /** What it names as the time. */
  time?: string;
  asksMoney: boolean;
  /** Of which kind it asks for one, as in "Which printer do we buy?" */
  which?: string;
  /** What it asks for the name, figure or the like of, such as the password in "What's the password for the app?" */
  valueOf?: Concept;
  /** It asks what somebody or something is called. */
  asksName: boolean;
  /** Which of all it asks for, such as the "oldest". */
  ofAll?: string;
  /** What a figure must be to answer it, such as a sum of money. */
  measure?: RegExp;
  /** It asks how many there are altogether. */
  asksTotal: boolean;
  /** With the counts of its words, which the searches for it need too. */
  indexes: SearchIndex[];
  /** What it counts: in "how many farms" the farms. */
  unit?: Concept;
  read(text: string): Read;
}
