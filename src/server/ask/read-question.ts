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
import { isTypoOf, lettersOf, MIN_TYPO, readText, stemOf } from './held-words';
import { inPlainWords, isOfDeciding } from './intent';
import { issueIndex } from './issue-index';
import { isLightWord } from './light-words';
import { type Related, relatedWords } from './related-words';
import { otherFormsOf, wordsLike } from './thesaurus';
import { nameOfSpan, timeNamedIn } from './time-span';

const LIGHT_WEIGHT = 0.3;
/** Of the other words' weight, the most that they have together. */
const LIGHT_SHARE = 0.5;

const MIN_WEIGHT = 0.45;

/** Of a word that no text holds, which may only be another way to say it. */
const UNKNOWN_WEIGHT = 0.8;
/** What a word counts that people use for another. Less than one that was only nearby, so that it is never exact. */
const ALIKE = 0.7;

/** What is left of a word's other ways to say it where the word itself is used. */
const KNOWN_SHARE = 0.75;
/** How much less verbs and adjectives count than nouns. */
const TOLD_SHARE = 0.75;

const MIN_CUT = 3;

/** A sum needn't say that it is money. */
const HOW_MUCH_MONEY = /\bhow much (?:more |less )?money\b/i;
const SUPERLATIVE = /^\p{L}{3,}est$/u;
const plainOf = (word: string): string[] => {
  const base = word.slice(0, -3);
  return [base, `${base}e`, base.replace(/i$/, 'y'), base.replace(/(.)\1$/, '$1')];
};

/** "What does one of those cost?" doesn't say what "those" are. */
const OF_ANY_PRICE =
  /^(?:cost(?:s|ing)?|prices?|priced|charged?|charges|pay|pays|paid|earn|earns|spen[dt]|money|euros?|dollars?|pounds?|expensive|cheap)$/;

const MAX_PINNED = 8;
/** Each is looked for in every sentence that was found. A pasted text has more, of which the heaviest tell enough. */
const MAX_CONCEPTS = 32;

export const MONTH =
  'jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sep(?:t(?:ember)?)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?';
export const DAY = `(?:\\d{1,2}(?:st|nd|rd|th)? (?:of )?(?:${MONTH})|(?:${MONTH}) \\d{1,2})(?!\\p{L})`;

export const NUMBERS = 'zero one two three four five six seven eight nine ten eleven twelve'.split(' ');

/** "oncall" may be written "on-call", and "wifi" "Wi-Fi". */
const partsOf = (word: string): string[][] =>
  Array.from({ length: Math.max(0, word.length - 3) }, (_, at) =>
    [word.slice(0, at + 2), word.slice(at + 2)].filter((part) => wordsOf(part).length > 0),
  ).filter((parts) => parts.length > 0);

/** The index holds stems, and "databas" would be shortened again. */
export const wordOfStem = (stem: string): string =>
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

const YES_NO =
  /^\W*(?:is|are|was|were|do|does|did|has|have|had|can|could|will|would|should|may|must)(?:n['’]?t)? (?!any(?:one|body)\b)/i;

/** As people type into a search field. */
const IS_HEAP =
  /^(?!.*\b(?:who|what|when|where|which|why|how|is|are|was|were|do|does|did|has|have|had|can|could|will|would|should|may|must|any|the|a|an|of|for|in|on|to|from)\b)/i;

const WANTED: [Wanted, RegExp][] = [
  ['reason', /\bwhy\b|\bhow come\b|\breasons?\b/i],
  [
    'number',
    /\bhow often (?:can|may|must|did|has|have|was|were)\b|\bhow (?:many|much|long|big|old|fast|quick(?:ly)?|far|large|high|small|heavy|full|expensive)\b|\bwhat(?:['’]s| is| does| do| did| will| would)\b.*\b(?:cost|price|pay(?! \p{L})|earn|charge|port|number|percentage|limit|budget|size)\b|\bwhat(?:['’]s| is)\b.*\b(?:pin|code)(?= (?:of|for|to)\b|\W*$)|\b(?:which|what) (?:port|number|version|percent\p{L}*|share|amount)\b|\b(?:phone|telephone|mobile|fax|account|customer|licen[cs]e|room|tax) numbers?\b/iu,
  ],
  [
    'time',
    /(?:^|[,;:.?!] |\b(?:and|but|so|know|me|until|till?|since|by|from) )when\b|\bwhen \p{L}+\W*$|\bdate\W*$|\b(?:what (?:time|hours?|days?|dates?)|which (?:days?|dates?|weeks?|months?)|how (?:soon|often)|deadline|birthday)\b/iu,
  ],
  ['place', /\bwhere\b/i],
  ['person', /(?:^|[,;:.?!] |\b(?:and|but|so|by|know|me|with|to|for|from) )who(?:m|se|['’]s)?\b/i],
];

/** "What is our goal for the winter?" speaks of the one to come. */
const ASKS_HOW_IT_WAS = /\b(?:was|were|used to)\b|\b(?:wasn|weren)['’]t\b/i;

const LENGTH_OF_TIME = new RegExp(
  `(?:\\d[\\d.,]*|\\b(?:${NUMBERS.slice(1).join('|')}|twenty|thirty|forty|sixty|ninety|half|whole|an?|few|several|of))[ -]?(?:more )?(?:seconds?|minutes?|hours?|days?|nights?|weeks?|months?|years?|ms|s|h|min|k?m|metres?|miles?)\\b|\\b(?:until|till|for ?ever|permanently|overnight)\\b`,
  'i',
);
/** A day of its own, and no length of time. */
const A_DAY = new RegExp(
  `\\b(?:(?:mon|tues|wednes|thurs|fri|satur|sun)days?|${DAY}|today|tonight|tomorrow|yesterday|weekend|christmas|easter|\\d{1,2}(?:st|nd|rd|th)|\\d{1,2}[./]\\d{1,2})\\b`,
  'iu',
);
const MONEY =
  /[€$£¥]|\b(?:euros?|dollars?|pounds?|francs?|cents?|eur|usd|gbp|chf|for free|free of charge)\b|%|\bpercent|\d (?:an?|per|each|every|last) [\p{L}…]|\b(?:pay|paid|costs?|price|fee|gets?|earns?|wants?|rent)(?:\s\p{L}+)? \d/iu;
const someOf = (units: string) =>
  new RegExp(`(?:\\d|\\b(?:${NUMBERS.slice(1).join('|')}|half an?|hundred|thousand))[ -]?(?:${units})(?!\\p{L})`, 'iu');
/** What stands beside the figure that is asked for. */
const MEASURES: [asks: RegExp, measure: RegExp][] = [
  [
    /\b(?:phone|telephone|mobile|fax) numbers?\b|\bnumber (?:of|for) (?:\S+ ){1,3}(?:phone|telephone|mobile)\b/i,
    /\d[\d ()/+-]{4,}\d/,
  ],
  [/\be-?mail address\b/i, /\S@\S/],
  // "I'm here" doesn't say from when.
  [
    /\bwhen (?:is|will|are) .*\b(?:back|away|off)\b/i,
    /\b(?:until|till|from|since|tomorrow|tonight|today|next|this|\p{L}+day|weekend|january|february|march|april|june|july|august|september|october|november|december|christmas|at \d+)\b|\d(?:st|nd|rd|th)\b/iu,
  ],
  // Whoever writes of "the owner" needn't be that.
  [
    /\bwho(?:['’]s| is| are| was) (?:the|our|my|your|their) \p{L}/iu,
    /(?<=[\p{Ll},;:’'] )\p{Lu}\p{Ll}+|\bI(?:['’]m| am|['’]ll be| will be)\b|\b(?:mr|mrs|ms|dr)\b/u,
  ],
  [/\b(?:what|which) (?:day|date)\b/i, A_DAY],
  [
    /\bhow (?:high|tall|deep|wide)\b(?!.*\b(?:prices?|costs?|fees?|rents?|deposit|fine|bill|salary|tax|rate|share|discount|temperature|fever|percent\p{L}*)\b)/iu,
    someOf('[ckm]?m|(?:centi|kilo)?met(?:re|er)s?|feet|foot|ft|inch(?:es)?|miles?|stor(?:e?ys|ies)|floors?'),
  ],
  [
    /\bhow (?:heavy\b|much .*\bweighs?\b)/i,
    someOf('k?g|grams?|kilos?|kilograms?|t|tons?|tonnes?|pounds?|lbs?|ounces?|oz|stone'),
  ],
  [/\bhow (?:hot|cold|warm)\b|\b(?:what|which) temperature\b/i, someOf('°[CF]?|degrees?|celsius|[CF]')],
  [/\bhow (?:long(?! (?:must|should|can|may|is|are) .*\bbe\b)|quick(?:ly)?|soon)\b/i, LENGTH_OF_TIME],
  [/\bwhat (?:percent\p{L}*|share)\b|\bhow many percent/iu, /%|\bpercent|\bhalf\b|\b(?:third|quarter)s?\b/i],
  [
    /(?<!\bby )\bhow much (?:money\b|(?:is|are|was|were) (?!left|there)|.*\b(?:pay|paid|costs?|earns?|charged?|spen[dt]|budget|fees?|price|rent|salary)\b)|\bwhat(?: (?:does|do|did|is|are|was|will)|['’]s) .*\b(?:cost|price|pay|earn|charge)\b/i,
    MONEY,
  ],
  [/\bwhere\b.*\b(?:buy|bought|order(?:ed)?)\b/i, /\b(?:from|at|with|by) (?!now|today|then|least|all|\d)\p{L}/iu],
  [
    /\bhow old\b/i,
    // "The third one this year" tells no age.
    /(?<!\b(?:this|last|next|per|every|each) )(?:\byears?|\bmonths?\b)|\bsince\b|\b(?:is|are|was|were|dates?|built|born|bought|made)\b.{0,20}\b(?:19|20)\d\d\b|\b(?:under|over|below|above|least|turn(?:s|ed)?) \d/i,
  ],
  [/\bhow far\b/i, /\d ?(?:km|m|mi)\b|\bkilomet|\bmet(?:re|er)s?\b|\bmiles?\b|\bminutes?\b/i],
  [
    /\bwhere\b.*\bfrom\W*$/i,
    /\bfrom (?!now|today|then|there|here|\d|(?:mon|tues|wednes|thurs|fri|satur|sun)day)\p{L}/iu,
  ],
];

const AUXILIARY = '(?:do|does|did|is|are|was|were|has|have|had|can|could|will|would|should|must|may|might)';
/** The kind is the last word of "which repair shop". */
const WHICH = new RegExp(
  `\\bwhich (?!${AUXILIARY}\\b|ones?\\b|of\\b)(?:(?:\\p{L}+ ){0,2}?(\\p{L}+)(?= ${AUXILIARY}\\b)|(\\p{L}+))`,
  'iu',
);
/** What somebody or something is or has: "What's the new wifi password in the office?", "Who is our landlord?" */
const VALUE_OF =
  /\b(?:what|who)(?:['’]?s| is| are| was| were) (?:the|our|my|your|their|his|her|its|\p{L}+['’]s) ((?:(?!(?:for|of|to|in|on|at|from|with|by|that|who|which|we|you|I|they)\b)[\p{L}-]+ ?)+)/iu;

/** "The most", "the oldest" or "first" is a claim of its own, which a text must make too. */
const OF_ALL =
  /(?<!\b(?:at|for) )\b(?:most|least|best|worst|first|biggest|(?!(?:latest|newest|interest|request|suggest|invest|harvest|forest|honest|guest|protest|contest|digest|arrest)\b)\p{L}{3,}est)\b/iu;

const ASKS_NOW =
  /\b(?:still|yet|already|by now|now|currently|any ?more|at the moment|these days)\b|^\W*(?:is|are) .*\b(?:again|ok|okay|fine|ready|back|working|broken|fixed|done|up|down|running|open|closed)\b/i;

/** "How do I see how old it is?" asks for a way. */
const ASKS_WAY = /^\W*how (?:do|can|could|should|would) (?:I|we|you|they|people)\b/i;

export const wantedBy = (question: string) =>
  ASKS_WAY.test(question) ? undefined : WANTED.find(([, pattern]) => pattern.test(question))?.[0];

/** "What is filling up the disk?" */
const WHAT_DOES_IT =
  /^\W*what(?:['’]s| is| was| keeps| kept) (?!going|happening|missing|waiting)\p{L}+ing (?:up )?(?:the|our|my|all)\b/iu;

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

/** Whether a word says what is done or how, as "keep" in "How long do we keep it?". "The heating" is a thing. */
function isDeedIn(question: string, word: string, forms: string[], { kindOf, isWord }: Related): boolean {
  const follows = (before: string) => new RegExp(`\\b(?:${before}) ${word}\\b`, 'iu').test(question);
  if (word.endsWith('ing')) {
    // "Is staging up?"
    if (new RegExp(`^\\W*(?:is|are|was|were) ${word}\\b`, 'iu').test(question)) return false;
    return follows(
      "(?:(?:is|are|was|were|am|be|been|who['’]?s)(?: (?!the|our|a|an|my)\\p{L}+)?|any(?:one|body)|everybody)",
    );
  }
  if (word.endsWith('ed')) return true;
  if (follows("how many|which|the|an?|our|my|your|their|\\p{L}+['’]s")) return false;
  return (
    follows('we|you|I|they|he|she|it|people') ||
    // "To Zurich" tells where.
    (follows('to') && isWord(stemOf(word))) ||
    [word, ...forms].some((form) => ['v', 'r'].includes(kindOf(stemOf(form)) ?? 'n'))
  );
}

/** What the question asks, against what the workspace's texts hold at all. */
export async function conceptsOf(search: Search, typed: string): Promise<Asked> {
  const question = inPlainWords(typed);
  const { ctx, reach, intent, names } = search;
  const { orgId } = reach;
  const related = await relatedWords();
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
  const stems = [...byStem([...new Set([...intent.words, ...(intent.carried ?? [])])]).values()];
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

  const ofTime = new Set(wordsOf(intent.time ?? '').filter((word) => /^\d/.test(word)));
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
    // "The cheapest ticket" is asked for by what is cheap.
    const plain = SUPERLATIVE.exec(word) && plainOf(word).find((each) => related.kindOf(stemOf(each)) === 'a');
    if (plain) for (const each of [plain, ...wordsLike(plain)]) forms.set(stemOf(each), each === plain ? 0.9 : ALIKE);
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
      // Where people use the word itself, they mean something else by another.
      const share = isKnown(word) ? KNOWN_SHARE : 1;
      for (const [other, worth] of related.to(stemOf(word))) if (!forms.has(other)) forms.set(other, share * worth);
    }
    const isWord = related.isWord(stemOf(word));
    const isTold = !isName && isDeedIn(question, word, otherFormsOf(word), related);
    // "Tom's last name" asks for nothing but that.
    const isAttribute = new RegExp(`['’]s (?:\\p{L}+ )?${word}\\W*$|\\bwhat(?: is|['’]s) the ${word} of\\b`, 'iu').test(
      question,
    );
    const isLight =
      (isLightWord(word) && !isAttribute) ||
      isOfDeciding(word) ||
      (word === 'money' && HOW_MUCH_MONEY.test(question)) ||
      ofTime.has(word) ||
      (/^\d+$/.test(word) && !isKnown(word));
    return {
      word,
      isLight,
      weight: isLight
        ? LIGHT_WEIGHT
        : isName
          ? 1
          : Math.min(
              1,
              Math.max(MIN_WEIGHT, (isTold || related.kindOf(stemOf(word)) === 'a' ? TOLD_SHARE : 1) * rarityOf(word)),
            ),
      forms,
      isKnown: isKnown(word),
      isName,
      isOwnName: isName && (personId !== undefined || isKnown(word)),
      isTold,
      isCut: !isName && word.length >= MIN_CUT && /^\p{L}+$/u.test(word) && !isKnown(word) && !isWord,
      isWord,
      personId,
      isDoer:
        personId !== undefined && new RegExp(`\\b(?:did|has|have|had)(?:n['’]t)? ${word} \\p{L}`, 'iu').test(question),
      isAttribute,
      near: () => near(word),
    };
  }
  const spoken = [...new Set([...unique, ...ofPinned.map(({ word }) => word)].map(conceptOf))];
  const heaviest = new Set(spoken.toSorted((a, b) => b.weight - a.weight).slice(0, MAX_CONCEPTS));
  const all = spoken.filter((concept) => heaviest.has(concept));
  // "Until when?" has no subject of its own, and "how many vets?" has.
  const isCarried = ({ word }: Concept) => intent.carried?.includes(word) === true;
  const isPrice = wantedBy(question) === 'number';
  const hasOwn = all.some(
    (concept) => !concept.isLight && !isCarried(concept) && !(isPrice && OF_ANY_PRICE.test(concept.word)),
  );
  const concepts = hasOwn ? all.filter((concept) => !isCarried(concept)) : all;
  const carried = hasOwn ? all.filter((concept) => isCarried(concept) && !concept.isLight) : [];

  // Many small words together don't outweigh the subject.
  const [heavy, light] = [false, true].map((isLight) =>
    concepts.filter((concept) => concept.isLight === isLight).reduce((sum, { weight }) => sum + weight, 0),
  ) as [number, number];
  if (heavy > 0 && light > LIGHT_SHARE * heavy) {
    for (const concept of concepts) if (concept.isLight) concept.weight *= (LIGHT_SHARE * heavy) / light;
  }

  const byWord = new Map(concepts.flatMap((concept) => [[concept.word, concept] as const]));
  // A few words without a verb are one thing as well.
  const heaps = IS_HEAP.test(question)
    ? [...question.matchAll(/^([\p{L}\p{N}-]+(?:\s+[\p{L}\p{N}-]+){1,4})\s*$/gu)]
    : [];
  for (const { 0: whole, 1: run, index, input } of [
    ...question.matchAll(DETERMINER),
    ...(intent.before?.matchAll(DETERMINER) ?? []),
    ...heaps,
  ]) {
    const inRun = run!.trim().split(/\s+/);
    const said = inRun.slice(
      Math.max(
        0,
        inRun.findIndex((word) => wordsOf(word).length > 0),
      ),
    );
    const end = said.findIndex((word) => wordsOf(word).length === 0 || isLightWord(word.toLowerCase()));
    const inRow = wordsOf(said.slice(0, end < 0 ? undefined : end).join(' '));
    // In "does the sensor draw" the last one is what it does.
    if (
      /\b(?:do|does|did|can|will|should|could|would)\s*$/i.test(
        input.slice(0, index + (/^\S+/.exec(whole)?.index ?? 0)),
      )
    )
      inRow.pop();
    for (let at = 1; at < inRow.length; at++) {
      const [modifier, head] = [byWord.get(inRow[at - 1]!), byWord.get(inRow[at]!)];
      if (!modifier || !head || modifier.isLight || modifier.personId) continue;
      // Of a quality that nobody names there is no other kind.
      const isQuality = modifier.isTold || related.kindOf(stemOf(modifier.word)) === 'a';
      if (modifier.isKnown || !isQuality) head.of = modifier;
    }
  }

  // "Is Eva in the office?" speaks of nothing but her.
  const asksPresence =
    concepts.some(({ personId }) => personId) &&
    concepts.every(
      ({ personId, isLight, word }) => personId || isLight || wordsLike('away').includes(word) || word === 'away',
    ) &&
    ASKS_PRESENCE.test(question.replace(/\W*$/, ' '));
  const [, counts = ''] = /\bhow many ((?:[\p{L}-]+ ?){1,3})/iu.exec(question) ?? [];
  const countable = wordsOf(
    counts.split(
      /\b(?:do|does|did|are|is|was|were|have|has|had|can|will|would|should|may|must|could|of|in|on|per|each|every|an?)\b/i,
    )[0]!,
  );
  const known = new Map<string, Read>();
  const named = intent.time ? timeNamedIn(intent.time, search.clock) : undefined;
  const form = intent.asksTheSame && !wantedBy(question) ? (intent.before ?? question) : question;
  // "Does it remember where I stopped?" asks for no place.
  const isPlainYesNo = YES_NO.test(form) && !/\b(?:know|tell|say)\b/i.test(form);
  const measure = MEASURES.find(([asks]) => asks.test(form))?.[1];
  return {
    concepts,
    carried,
    indexes: countedIndexes,
    hasSubject: hasOwn,
    answered: search.answered && lettersOf(search.answered),
    conceptOf,
    asksNow: asksPresence === true || ASKS_NOW.test(question),
    asksDoer: intent.asksDoer === true || WHAT_DOES_IT.test(question),
    isPast: /\bwhen (?:did|was|were|has|have)\b/i.test(question),
    isYesNo: YES_NO.test(question),
    isNegated: /n['’]t\b/i.test(question),
    time: intent.time?.toLowerCase(),
    measure,
    asksTheSame: intent.asksTheSame === true,
    asksMoney: measure === MONEY,
    ofAll: OF_ALL.exec(question)?.[0].toLowerCase(),
    which: WHICH.exec(question)?.slice(1).find(Boolean),
    valueOf: wordsOf(VALUE_OF.exec(question)?.[1] ?? '')
      .slice(-1)
      .flatMap((word) => byWord.get(word) ?? [])
      .find(({ isLight }) => !isLight),
    asksName: /\bwhat\b.*\b(?:called|named)\W*$|\bnames? of\b|['’]s names?\b/i.test(question),
    asksTotal: /\bhow many\b.*\b(?:have|own|are there|exist|is there)\b/i.test(question),
    unit: countable
      .flatMap((word) => byWord.get(word) ?? [])
      .findLast(({ isTold, word }) => !isTold && word !== 'people'),
    named,
    month: named && /^in (\p{L}+) /u.exec(nameOfSpan(named, search.clock))?.[1],
    span: !intent.isPast && ASKS_HOW_IT_WAS.test(question) ? named : undefined,
    wanted: intent.asksDoer ? undefined : asksPresence ? 'presence' : isPlainYesNo ? undefined : wantedBy(form),
    read(text) {
      const before = known.get(text);
      if (before) return before;
      const read = readText(text);
      known.set(text, read);
      return read;
    },
  };
}
