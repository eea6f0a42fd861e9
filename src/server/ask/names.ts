/** Whom a question names. */
import type { Database } from '../core/database';
import { wordsOf } from '../search/words';
import type { Reach } from './reach';

export interface Named {
  ids: string[];
  /** It asks for what they did, said or have, and not for what is written about them. */
  isDoer: boolean;
}

export interface Names {
  /** "I" is whoever asks. */
  asker: string;
  people: { id: string; name: string }[];
  /** Of the sessions that the asker may read. */
  agents?: { id: string; name: string }[];
  /** Whom "she" or "they" means: the people of the question before. */
  last?: string[];
}

const firstOf = (name: string) => name.trim().toLowerCase().split(/\s+/)[0]!;

/** Who has left did things too. Of two with the same first name, the one who is still there is meant. */
function peopleOf(db: Database, orgId: string): Names['people'] {
  const [members, former] = ['members', 'removals'].map((table) =>
    db
      .prepare<[string], { id: string; name: string }>(
        `SELECT p.id, p.name FROM ${table} m JOIN people p ON p.id = m.person_id WHERE m.org_id = ?`,
      )
      .all(orgId),
  ) as [Names['people'], Names['people']];
  const taken = new Set(members.map(({ name }) => firstOf(name)));
  return [...members, ...former.filter(({ name }) => !taken.has(firstOf(name)))];
}

export const namesIn = (
  db: Database,
  { orgId, personId, rooms }: Pick<Reach, 'orgId' | 'personId' | 'rooms'>,
): Names => ({
  asker: personId,
  people: peopleOf(db, orgId),
  agents: db
    .prepare<[string], { id: string; name: string }>(
      'SELECT id, label AS name FROM seats WHERE room_id IN (SELECT value FROM json_each(?))',
    )
    .all(JSON.stringify(rooms)),
});

/** They are words of other kinds too, unless they are written as a name. */
const ALSO_WORDS =
  /^(?:april|art|bill|chance|chase|dawn|drew|eve|faith|frank|grace|grant|guy|hope|joy|june|mark|max|may|merry|pat|ray|rich|rob|rose|sky|sue|summer|will)$/;
const DEED =
  '(?:do|does|did|done|doing|work\\w*(?! (?:hours?|days?|times?|place|phone|address|schedule)\\b)|wait\\w*|finish\\w*|ship\\w*|built|build\\w*|fix\\w*|chang\\w*|ma[kd]e|making|merg\\w*|fil(?:e|ed|es)|open(?:ed)?|clos(?:e|ed)|creat\\w*|start\\w*|report\\w*|complet\\w*|accomplish\\w*|achiev\\w*|say|says|said|saying|writ(?:e|es|ing|ten)|wrote|post\\w*|mention\\w*|suggest\\w*|propos\\w*|decid\\w*|think|thinks|thought|tell|told|answer\\w*|ask(?:ed|s)?|promis\\w*|complain\\w*|needs? (?:an? |any |some |our |more )?(?:answers?|input|reply|decisions?)|busy with|get done|got done|get up to|been up to|up to)';
const OWNED =
  '(?:open |failed |own |latest |last |current )*(?:issues?|tickets?|tasks?|runs?|work|pull requests?|prs?|swarms?|drafts?)';

const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');

/** A name as people write it: the first or the whole. */
function patternOf(name: string): RegExp {
  const [first = name] = name.trim().split(/\s+/);
  const source = `(?<![\\p{L}\\p{N}@])@?(?:${escaped(name.trim())}|${escaped(first)})(?:['’]s?)?(?![\\p{L}\\p{N}])`;
  return new RegExp(source, ALSO_WORDS.test(first.toLowerCase()) ? 'u' : 'iu');
}

/** Those whose name the question may hold. To make a pattern of each of a thousand agents' takes a second. */
function heldIn<T extends { name: string }>(question: string, all: T[]): T[] {
  const text = question.toLowerCase();
  return all.filter(({ name }) => name.trim() && text.includes(firstOf(name)));
}

/** "Anns phone number" is Ann's, while "has" isn't Ha's, and "which lens do we use" speaks of no Len. */
export function withApostrophes(question: string, { people }: Names): string {
  const firsts = new Set(people.map(({ name }) => firstOf(name)));
  return question.replace(/(?<![\p{L}\p{N}])(\p{L}+)s(?= (\p{L}+))/giu, (typed, first: string, next: string) => {
    const isName = firsts.has(first.toLowerCase()) && !ALSO_WORDS.test(first.toLowerCase());
    return isName && [typed, next].every((word) => wordsOf(word).length > 0) ? `${first}'s` : typed;
  });
}

/** "Who asked Bolt to build it?" asks who had it built, and no text about that need name the agent. */
export const withoutAgentAsked = (question: string, { agents = [] }: Names): string =>
  heldIn(question, agents).reduce(
    (text, { name }) =>
      text.replace(
        new RegExp(`\\b(who )(?:has |had )?(?:asked|told|got|had) ${patternOf(name).source}(?: to)?(?= )`, 'iu'),
        '$1asked for',
      ),
    question,
  );

export function namedIn(question: string, { asker, people, last = [] }: Names): Named | undefined {
  const named = heldIn(question, people).flatMap(({ id, name }) => {
    const words = patternOf(name).exec(question)?.[0];
    return words ? [{ id, words }] : [];
  });
  const pronoun = /\b(?:she|he|they|her|his|their)\b/i.exec(question)?.[0];
  if (named.length === 0 && pronoun && last.length > 0) named.push(...last.map((id) => ({ id, words: pronoun })));
  if (named.length === 0) {
    const own = /\b(?:my|mine|I|me)\b/.exec(question)?.[0];
    if (own) named.push({ id: asker, words: own });
  }
  if (named.length === 0) return undefined;
  // "Can I …" asks for no deed.
  if (named[0]!.id === asker && /^(?:I|me|my|mine)$/.test(named[0]!.words)) {
    return {
      ids: [asker],
      isDoer: new RegExp(
        `\\b(?:did|have|had|was|am(?= I (?:\\w+ )?\\w+ing\\b)) I\\b(?! miss)|(?<!\\b(?:can(?:['’]?t)?|(?:could|may|must|should)(?:n['’]?t)?) )\\bI(?:['’]ve| have(?! (?:to|an?)\\b)| did)\\b|\\bof mine\\b|\\b(?:issues?|tickets?|tasks?|runs?|drafts?)(?: \\w+){0,2} (?:by|from) me\\b|\\bmy ${OWNED}\\b`,
        'i',
      ).test(question),
    };
  }
  const who = `(?:${[...new Set(named.map(({ words }) => escaped(words)))].join('|')})`;
  const isDoer = new RegExp(
    `(?:\\bdid(?:n['’]t)? ${who} \\p{L})|(?:\\b(?:did|has|have|had|does|do|is|are|was)(?:n['’]t)? ${who}(?: (?:and|or) ${who})*(?: \\w+ly| already| just| ever| last| actually| been| still)* (?:${DEED}|(?:have|need) to do(?=\\W*$))\\b)|(?:\\bon ${who} plate\\b)|(?:(?<!\\p{L})${who} (?:is |was |has |have |had |been )*${DEED}\\b)|(?:\\b(?:by|from|(?:open|left|assigned|what(?:['’]s| is) waiting) (?:for|to)) ${who}(?!\\p{L}))|(?:(?<!\\p{L})${who} ${OWNED}\\b)`,
    'iu',
  ).test(question);
  return { ids: [...new Set(named.map(({ id }) => id))], isDoer };
}

/** The question without the names of those whose deeds it asks for. */
export const withoutNames = (question: string, { people }: Names): string =>
  heldIn(question, people).reduce((text, { name }) => text.replace(patternOf(name), ' '), question);
