/** What a question speaks of and asks for, against what the workspace's texts hold at all. */
import type { Database } from '../core/database';
import { readAside } from '../core/read-aside';
import { memoryIndex } from '../memory/memory';
import { questionOf } from '../search/question';
import { counted, phraseOf, weigher } from '../search/search-index';
import { byStem } from '../search/stems';
import { wordsOf } from '../search/words';
import type { Asked, Concept, Read, Wanted } from './asked';
import { messageIndex } from './capture/captured';
import { type Search, wordsIn } from './found';
import { isTypoOf, MIN_TYPO, readText, stemOf } from './held-words';
import { isOfDeciding } from './intent';
import { issueIndex } from './issue-index';
import { otherFormsOf, wordsLike } from './thesaurus';
import { timeNamedIn } from './time-span';

/** They are in many questions and say little of what is asked. */
const LIGHT_WORDS =
  `start begin end earliest able actually agree already care must pick picked allowed always another anyone anything around available ask asked away bad best better big bit
   bring call called can cannot change come current currently day days deal different do does doing done easy else ever
   everybody everyone exactly far find first full general get getting give given go goes going gone good got great had
   handle happen happened happens hand hard have having help important instead just keep kept kind know known last late
   latest least left let like likely little long look looking lot made main make makes making many matter maybe mean
   means might month months more most much name need needed needs never new next nobody now number often old once one
   ones only open out over own part people person place plan planned plans point possible put question rather
   really right run said same say says second see seen send set shall should show side since someone something sometimes
   soon still stuff supposed sure take taken takes talk team tell thing things think thought time times today together
   told took tomorrow tonight total try turn type under up us use used uses using usually want wanted wants way week weeks
   well went where whether while whole why will within without word work worked working works would write wrote year
   years yes yesterday yet company office workspace anybody somebody currently monday tuesday wednesday thursday friday
   saturday sunday january february march april may june july august september october november december use thanks
   please many much rule rules policy process procedure info information details detail problem problems issue issues question
   answer story topic list status situation idea ideas whats decided decide decision decisions agree agreed happening`.split(
    /\s+/,
  );

let lightStems: Set<string> | undefined;

function isLightWord(word: string): boolean {
  lightStems ??= new Set(byStem(LIGHT_WORDS).keys());
  return lightStems.has(stemOf(word));
}

const LIGHT_WEIGHT = 0.3;

const MIN_WEIGHT = 0.45;

/** Of a word that no text holds, which may only be another way to say it. */
const UNKNOWN_WEIGHT = 0.8;
/** What a word counts that people use for another. Less than one that was only nearby, so that it is never exact. */
const ALIKE = 0.7;

const MAX_PINNED = 8;

export const NUMBERS = 'zero one two three four five six seven eight nine ten eleven twelve'.split(' ');

/** "oncall" may be written "on-call", and "wifi" "Wi-Fi". */
const partsOf = (word: string): string[][] =>
  Array.from({ length: Math.max(0, word.length - 3) }, (_, at) =>
    [word.slice(0, at + 2), word.slice(at + 2)].filter((part) => wordsOf(part).length > 0),
  ).filter((parts) => parts.length > 0);

/** The index holds stems, and "databas" would be shortened again. */
const wordOfStem = (stem: string): string =>
  [stem, `${stem}e`, stem.replace(/i$/, 'y')].find((word) => stemOf(word) === stem) ?? stem;

/** The words of the index that a slip of the keys may have been meant for, but for its first letter. */
async function nearWords(db: Database, word: string): Promise<string[]> {
  if (word.length < MIN_TYPO) return [];
  const stem = stemOf(word);
  const near = ['message_index', 'memory_index'].map(async (index) => {
    const table = `temp.words_of_${index}`;
    const terms = await readAside<{ term: string }>(
      db,
      {
        needs: `CREATE VIRTUAL TABLE IF NOT EXISTS ${table} USING fts5vocab('main', '${index}', 'row')`,
        sql: `SELECT term FROM ${table} WHERE term >= @first AND term < @next AND length(term) BETWEEN @least AND @most`,
      },
      { first: stem[0], next: `${stem[0]}\uffff`, least: stem.length - 1, most: stem.length + 1 },
    );
    return terms.flatMap(({ term }) => (isTypoOf(stem, term) ? wordOfStem(term) : []));
  });
  return (await Promise.all(near)).flat();
}

/** A run of words behind one of these names one thing. */
const DETERMINER =
  /\b(?:the|our|my|your|their|an?|this|that|which|what|whats|what['’]s|whose|for|of|any|new)\s+((?:[\p{L}\p{N}-]+\s*){2,5})/giu;

const WANTED: [Wanted, RegExp][] = [
  ['reason', /\bwhy\b|\bhow come\b|\breasons?\b/i],
  [
    'number',
    /\bhow (?:many|much|long|big|old|fast|quick(?:ly)?|far|large|high|small|heavy)\b|\bwhat(?:['’]s| is| does| do)\b.*\b(?:cost|price|port|number|percentage|limit|budget|size)\b|\bwhat(?:['’]s| is)\b.*\b(?:pin|code)(?= (?:of|for|to)\b|\W*$)|\bwhich (?:port|number|version)\b/i,
  ],
  [
    'time',
    /(?:^|[,;:.?!] |\b(?:and|but|so|know|me|until|since|by) )when\b|\b(?:what (?:time|day|date)|which (?:day|date|week|month)|how (?:soon|often)|deadline|birthday)\b/i,
  ],
  ['place', /\bwhere\b/i],
  ['person', /(?:^|[,;:.?!] |\b(?:and|but|so|by|know|me|with|to|for|from) )who(?:m|se|['’]s)?\b/i],
];

/** "What is our goal for the winter?" speaks of the one to come. */
const ASKS_HOW_IT_WAS = /\b(?:was|were|used to)\b|\b(?:wasn|weren)['’]t\b/i;

export const wantedBy = (question: string) => WANTED.find(([, pattern]) => pattern.test(question))?.[0];

/** Whether somebody is there, and where else. */
const ASKS_PRESENCE =
  /\b(?:where(?:['’]s| is| are| will)|when (?:is|will|are) .*\b(?:back|away|off|in|out|here|there)|(?:is|are|will) .*\b(?:in|at|here|there|around|away|back|out|off|available|home|remote|working from)) /i;

const COMPOUND =
  /(?<![\p{L}-])(?:\p{L}{2,}-\p{L}{2,}|on call|time off|day off|log in|sign in|sign up|set up|check out|back up|stand up|hand over|roll out|follow up|kick off)(?![\p{L}-])/giu;

/** Of "on-call" and "time off" the parts alone mean other things. */
const compoundsIn = (question: string): string[][] =>
  [...question.matchAll(COMPOUND)].flatMap(([whole]) => {
    const parts = whole.toLowerCase().split(/[ -]/);
    const isLoose = parts.every((part) => wordsOf(part).length > 0 && !isLightWord(part) && part.length > 2);
    return isLoose ? [] : [parts];
  });

/** What the question asks, against what the workspace's texts hold at all. */
export async function conceptsOf(search: Search, question: string): Promise<Asked> {
  const { ctx, reach, intent, names } = search;
  const { orgId } = reach;
  const indexes = [memoryIndex, messageIndex, issueIndex].map((index) => index(ctx.db, orgId));
  const compounds = compoundsIn(question);
  const texts = [question, compounds.map((parts) => parts.join('')).join(' '), ...wordsIn(intent)];
  const countedIndexes = await Promise.all(indexes.map((index) => counted(index, texts)));
  const weighers = countedIndexes.map(weigher);
  const weights = new Map<string, { count: number; weight: number }[]>();
  function weightsOf(word: string) {
    const known = weights.get(word) ?? weighers.map((weigh) => weigh(phraseOf(word))).filter(({ count }) => count > 0);
    weights.set(word, known);
    return known;
  }
  const isKnown = (word: string) => weightsOf(word).length > 0;
  /** Known words that one that nobody uses may be a slip of, and the parts of a compound. */
  async function near(word: string): Promise<string[]> {
    if (isKnown(word)) return [];
    const [parts, others] = [partsOf(word), await nearWords(ctx.db, word)];
    const weighers = (
      await Promise.all(indexes.map((index) => counted(index, [parts.flat().join(' '), others.join(' ')])))
    ).map(weigher);
    const isUsed = (other: string) => weighers.some((weigh) => weigh(phraseOf(other)).count > 0);
    return [...(parts.find((each) => each.every(isUsed)) ?? []), ...others.filter(isUsed)];
  }
  /** What is in many texts tells them less apart. */
  const rarityOf = (word: string) => {
    const known = weightsOf(word);
    return known.length > 0 ? Math.min(...known.map(({ weight }) => (weight - 1.5) / 3.2)) : UNKNOWN_WEIGHT;
  };
  const stems = [...byStem(intent.words).values()];
  // Of a text that is asked about, its rarest words say what it is about.
  const ofPinned = questionOf(countedIndexes[0]!, intent.pinned ?? '').terms.slice(0, MAX_PINNED);
  // "RabbitMQ" is one thing, where it is written like that.
  const single = stems.filter(
    (word) =>
      !stems.some(
        (whole) =>
          whole !== word && whole.includes(word) && isKnown(whole) && !new RegExp(`\\b${word}\\b`, 'i').test(question),
      ),
  );
  const capitals = new Set(
    [...question.matchAll(/(?<=[\p{L}\p{N},;:’'"“(] ?)(?<!^)\b\p{Lu}[\p{L}\p{N}]+/gu)].map(([word]) =>
      word.toLowerCase(),
    ),
  );
  const people = new Map(
    (names?.people ?? []).flatMap(({ id, name }) => {
      const first = name.trim().toLowerCase().split(/\s+/)[0];
      // Who somebody is stands in what is said of them, not in all that they said.
      return first && !intent.isWhoIs && intent.people?.ids.includes(id) ? [[first, id] as const] : [];
    }),
  );

  const unique = [
    ...single.filter((word) => !compounds.some((parts) => parts.includes(word))),
    ...compounds.map((parts) => parts.join('')),
  ];

  const made = new Map<string, Concept>();
  function conceptOf(word: string): Concept {
    const stem = stemOf(word);
    const concept = made.get(stem) ?? makeConcept(word);
    made.set(stem, concept);
    return concept;
  }
  function makeConcept(word: string): Concept {
    const personId = people.get(word.replace(/['’]?s$/, '')) ?? people.get(word);
    const forms = new Map([word, ...otherFormsOf(word)].map((form) => [stemOf(form), 1]));
    const number = NUMBERS.indexOf(word);
    if (number >= 0) forms.set(String(number), 1);
    else if (/^\d{1,2}$/.test(word) && NUMBERS[Number(word)]) forms.set(stemOf(NUMBERS[Number(word)]!), 1);
    const isName = personId !== undefined || (capitals.has(word) && wordsLike(word).length === 0 && !isLightWord(word));
    if (!isName) {
      for (const other of wordsLike(word)) {
        const parts = wordsOf(other);
        const form = parts.length === 1 ? stemOf(parts[0]!) : other.replace('-', '');
        if (!forms.has(form)) forms.set(form, ALIKE);
        if (!forms.has(other)) forms.set(other, ALIKE);
      }
    }
    const isLight = isLightWord(word) || isOfDeciding(word) || (/^\d+$/.test(word) && !isKnown(word));
    return {
      word,
      isLight,
      weight: isLight ? LIGHT_WEIGHT : isName ? 1 : Math.min(1, Math.max(MIN_WEIGHT, rarityOf(word))),
      forms,
      isKnown: isKnown(word),
      isName,
      personId,
      near: () => near(word),
    };
  }
  const concepts = [...new Set([...unique, ...ofPinned.map(({ word }) => word)].map(conceptOf))];

  const byWord = new Map(concepts.flatMap((concept) => [[concept.word, concept] as const]));
  for (const { 0: whole, 1: run, index } of question.matchAll(DETERMINER)) {
    const all = run!.trim().split(/\s+/);
    const said = all.slice(
      Math.max(
        0,
        all.findIndex((word) => wordsOf(word).length > 0),
      ),
    );
    const end = said.findIndex((word) => wordsOf(word).length === 0 || isLightWord(word.toLowerCase()));
    const inRow = wordsOf(said.slice(0, end < 0 ? undefined : end).join(' '));
    // In "does the sensor draw" the last one is what it does.
    if (
      /\b(?:do|does|did|can|will|should|could|would)\s*$/i.test(
        question.slice(0, index + (/^\S+/.exec(whole)?.index ?? 0)),
      )
    )
      inRow.pop();
    for (let at = 1; at < inRow.length; at++) {
      const [modifier, head] = [byWord.get(inRow[at - 1]!), byWord.get(inRow[at]!)];
      if (modifier && head && !modifier.isLight && !modifier.personId) head.of = modifier;
    }
  }

  // "Is Eva in the office?" speaks of nothing but her.
  const asksPresence =
    concepts.some(({ personId }) => personId) &&
    concepts.every(
      ({ personId, isLight, word }) => personId || isLight || wordsLike('away').includes(word) || word === 'away',
    ) &&
    ASKS_PRESENCE.test(question.replace(/\W*$/, ' '));
  const known = new Map<string, Read>();
  return {
    concepts,
    conceptOf,
    span:
      intent.time && !intent.isPast && ASKS_HOW_IT_WAS.test(question)
        ? timeNamedIn(intent.time, search.clock)
        : undefined,
    wanted: intent.asksDoer ? undefined : asksPresence ? 'presence' : wantedBy(question),
    read(text) {
      const before = known.get(text);
      if (before) return before;
      const read = readText(text);
      known.set(text, read);
      return read;
    },
  };
}
