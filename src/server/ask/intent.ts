/** What a question is about, and which steps it asks for. */
import type { MemoryKind } from '../../common/memory';
import { maskSecrets } from '../masking/mask-secrets';
import { sentencesOf } from '../search/passages';
import { wordsOf } from '../search/words';
import { type AskedRecords, askedRecords, asksToLook } from './asked-records';
import { isLightWord } from './light-words';
import { type Named, type Names, namedIn, withApostrophes, withoutAgentAsked, withoutNames } from './names';
import { type Clock, clockIn, timeNamedIn, unknownTimeIn } from './time-span';

export interface Intent {
  /** To search for, in their order. */
  words: string[];
  /** Those of the conversation so far, beside a subject of its own. They choose among its hits, and make none. */
  background?: string[];
  /** Those of the question before, on which it goes on. Which text is meant they say, and none must hold them. */
  carried?: string[];
  /** The question before. */
  before?: string;
  /** A mere "And the catalogue?" asks of it what was asked before. */
  asksTheSame?: boolean;
  /** As it was asked. */
  question?: string;
  /** It is no whole question ("And the cost?"), so where its own words find nothing, the background counts as they do. */
  isFragment?: boolean;
  /** The text that it is asked about. */
  pinned?: string;
  /** The time that it names, in its own words. */
  time?: string;
  /** Words that seem to name a time, and that no calendar knows. */
  unknownTime?: string;
  /** It asks for what was said or done then, and not for what is planned. */
  isPast?: boolean;
  /** Whom it names. */
  people?: Named;
  /** It asks for issues, runs and the like by their states. */
  records?: AskedRecords;
  /** It asks for all that was written down of a kind, as in "What rules do we have?" */
  sort?: MemoryKind;
  /** It asks what was said then or by them, whatever it was about. */
  asksSaid?: boolean;
  /** It asks what shipped or changed. */
  asksNews: boolean;
  asksWho: boolean;
  /** It asks who is in the workspace. */
  asksMembers?: boolean;
  /** It asks who the people are that it names. */
  isWhoIs?: boolean;
  /** It asks who did something, and not who is something. */
  asksDoer?: boolean;
  asksWhy: boolean;
  /** It asks what waits for the asker. */
  asksNeeds: boolean;
}

/** Every decision is indexed under these, so they help to find the right one and are no subject. */
export const isOfDeciding = (word: string) => /^deci(?:de[ds]?|sions?)$/.test(word);

/** "Which decisions did we make?" */
const MAKING = /^(?:ma[kd]e|making|t[ao]ken?|took)$/;

/** As people call what is written down. What was decided may also stand in chat, and is searched for. */
const SORTS: [MemoryKind, RegExp][] = [
  ['constraint', /^(?:rules?|constraints?|restrictions?)$/],
  ['goal', /^(?:goals?|aims?|targets?|objectives?)$/],
  ['feedback', /^feedback$/],
  ['discovery', /^(?:discover(?:y|ies|ed)|findings?|learn(?:ed|t)?)$/],
];
const GETTING =
  /^(?:any|get|got|give[ns]?|gave|had?|have|make|made|set|new|current(?:ly)?|still|there|far|all|list|show|find|found|out|apply|hold|company|team|workspace|customers?)$/;

/** Undefined where it speaks of anything else. */
function sortIn(words: string[]): MemoryKind | undefined {
  const [kind, ...others] = words.filter((word) => !GETTING.test(word));
  return others.length > 0 ? undefined : SORTS.find(([, called]) => called.test(kind ?? ''))?.[0];
}

const FINISHED = '(?:shipped|changed|finished|merged|landed|released)';
const NEWS = new RegExp(
  [
    `(?:what(?:['’]s| has| have| was| got)?|anything)(?: we| been| the team| else| just)* ${FINISHED}`,
    'what did (?:we|the team) (?:ship|change|finish|merge|land|release)',
    "(?:what['’]s|what is|anything) new",
    'what (?:happened|(?:got|was) done)(?=\\W*$)',
    'what (?:did|have) I miss(?:ed)?(?: while I was (?:away|off|gone|out))?|(?:catch|bring) me up(?: to (?:date|speed))?',
    'what (?:has|have|is|are) (?:we|the team|everyone|everybody)(?: been)? working on',
    '(?:latest|newest) (?:changes|news|updates)',
    // "When does it get updates?" asks for none.
    `(?<=(?:^|[,;:.?!] )\\W*(?:(?:any|some|more|new|the|what|is|are|there|do|did|can|could|I|we|you|have|got|get|give|send|show|me|us|and|so)(?:['’]s)? )*)(?:news|updates)(?= (?:since|from|of|today|this|yesterday)\\b|\\W*$)`,
    '(?:summar(?:y of|i[sz]e)|sum up|recap) the week',
  ]
    .map((phrase) => `\\b${phrase}\\b`)
    .join('|'),
  'gi',
);
/** As in "Which issues shipped today?". Without a time they are words like any other. */
const FINISHED_THEN = new RegExp(`\\b(?:${FINISHED}|happened)\\b`, 'gi');
const NEEDS =
  /\b(?:(?:needs?|requires?|wants?) )?my (?:attention|to-?\s?dos?|(?:open )?tasks)\b|\b(?:needs me|wait(?:s|ing) (?:for|on) me|on my plate)\b|\b(?:anything|something)(?: (?:ready|there|new|left|open|else))? for me(?: to \w+(?: (?:at|over|through|on|up))?)?(?=\W*$)|\b(?:who|any(?:one|body)|some(?:one|body)) (?:wants?|needs?|expects?) (?:(?:(?:any|some)thing|an? \w+) (?:from|of) )?me(?: to \w+(?: (?:at|over|through|on|up))?(?: (?:any|some)thing)?)?(?=\W*$)|\b(?:is there )?anything (?:that )?I (?:(?:have|need) to|must|should) (?!review\b)\w+(?=\W*$)|\bwhat (?:do|does) (?:you|we|they|people|everybody|everyone|anybody|anyone|the others) (?:need|want) from me\b|\bwhat (?:should|must|do) I (?:(?:need|have) to )?(?:do|work on|look at|review|answer|decide|approve|sign|reply to)(?= (?:today|now|next|first|this week)\b|\W*$)/gi;
const WHO = /(?:^|[,;:.?!] |\b(?:and|but|so|by|know|me) )whom?\b/i;
const DOER =
  /\bwho(?:['’]s| is| has| had| was)?(?: \p{L}+ly| already| last)? (?:work(?:ing|s)?|(?!need|want|agreed)\p{L}{2,}ed|built|building|wrote|writing|made|making|did|doing|fixing|adding|said|found)\b/iu;
const MEMBERS =
  /\b(?:who(?:['’]s| is| are| else is| all is)? (?:all )?(?:in|on|part of|works? (?:in|at|for)|belongs? to) (?:our|the|this|my) (?:team|company|workspace)|(?:team|workspace) members|members of (?:the|our|this) (?:team|workspace)|how many (?:people|members(?! do we have)|of us|colleagues|employees) (?:are (?:we|there)|are|work|do we have|does)\b)(?=(?: (?:we|here|there|have|now|today|altogether|in total|with us|(?:in|on|for|at) (?:our|the|this|my) (?:team|company|workspace)))*\W*$)/i;
const WHO_IS = /^\W*who(?:['’]s| is) /i;
const WORKED = /\b(?:work(?:ed|s|ing)? on|worked|touched)\b/gi;
const COURTESY =
  /\b(?:(?:any|some)(?:one|body)(?: here)? (?:knows?|remembers?|recalls?)|do (?:we|you) (?:know|remember|recall)|(?<=^\W*(?:(?:please|pls|can you|could you) )?)(?:tell|remind|show|give) (?:me|us)|^(?:list|show|find|explain)(?: all)?|any idea|please)\b/gi;
/** They say what kind of answer is wanted, which an answer seldom repeats. As rare words they would outweigh the subject. */
const FRAME =
  /\b(?:how (?:long|many|much|often|come|fast|quickly|slow|big|old|far|large|high|small|heavy|soon|full|expensive)|what time(?= (?:is|are|was|do|does|did)\b)|still|at the moment|at present|right now|these days|nowadays|currently|current(?= \p{L}+)(?! (?:do|does|did|is|are|was|will|can)\b)|latest|newest|actually|really|usually|do (?:we|you|they)(?: still)? use)\b/giu;
/** Beside a time they ask for everything that happened in it. */
const ANY_WORK = new Set(
  `activity anything catch done everyone everybody get give going got happen happened happening news progress recap
   summarise summarize summary team up update updates work worked working`.split(/\s+/),
);
const GOES_ON = /^\W*(?:and|but|so|also|then|what about|how about)\b/i;
const POINTS_BACK =
  /\b(?:it|its|that|this|those|these|they|them|their|he|she|him|his|her|else|there(?=\W*$)|more|reasons?|details?|exactly|mean|explain|examples?|since then|until then|by then|meantime|meanwhile)\b/i;
const ASKS_FURTHER = /\b(?:why|much|many|long)\b/i;
const [ENOUGH_WORDS, MANY_WORDS] = [3, 5];
const MAX_BACKGROUND = 8;

const PAST =
  /\b(?:did|has|have|had|happened|(?:was|were|been) (?:done|\p{L}+ed|said|written|built|made|sent|found)|(?:what|who|which(?: \p{L}+){1,3}|anything|anyone|anybody)(?: (?:got|just|already))? (?!need|feed|speed)\p{L}{2,}ed|said|wrote|told|went|came|made|got|done)\b/iu;
const ASKS_WHEN = /\b(?:when|what (?:time|day|date)|which (?:day|date|week|month)|until when|how (?:soon|long))\b/i;

/** "What are we doing on Friday evening?" asks for no work that was done. */
const PLAN =
  /\bwhat(?:['’]s| is| are) (?:\p{L}+ )?(?:(?:doing|going on|happening|planned|on) (?:on|for|at|tonight|tomorrow|next)\b)/iu;

interface Asked {
  clock?: Clock;
  /** Who may be meant by a name. */
  names?: Names;
}

/** "Next week" and "today" say when, and no text holds them for that. */
const daysIn = (time: string) =>
  time
    .match(
      /\b(?:(?:mon|tues|wednes|thurs|fri|satur|sun)day|january|february|march|april|may|june|july|august|september|october|november|december|christmas|spring|summer|autumn|winter|q[1-4])\b/gi,
    )
    ?.join(' ') ?? '';
const SAID =
  /\b(?:say|saying|said|writ(?:e|ten)|wrote|post(?:ed)?|discuss(?:ed)?|talk(?:ed)?(?: about)?|mention(?:ed)?|tell|told|announced?)\b/i;

/** What an agent did is asked for like a person's deeds. In what is written of a thing its name is a word like any other. */
function ownIntent(question: string, { clock, names }: Asked): Intent {
  const own = intentIn(question, { clock, names });
  if (!names?.agents || own.people || own.words.length === 0) return own;
  const agents = { ...names, people: names.agents, last: [] };
  if (!namedIn(question, agents)?.isDoer) return own;
  const ofAgent = intentIn(question, { clock, names: agents });
  return ofAgent.people?.isDoer && ofAgent.records && ofAgent.words.length === 0 ? ofAgent : own;
}

function intentIn(question: string, { clock = clockIn(), names }: Asked): Intent {
  const [asksNeeds, asksWho] = [question.search(NEEDS) >= 0, WHO.test(question)];
  const span = timeNamedIn(question, clock);
  const time = span?.words;
  const asksWhere = /\bwhere\b/i.test(question);
  const named = names && namedIn(question, names);
  // Where somebody works is no work of theirs.
  const people = named && { ...named, isDoer: named.isDoer && !asksWhere };
  // Of "yesterday's entries" the time belongs to the entries.
  const isOwned = time !== undefined && /^['’]s\b/.test(question.slice(question.indexOf(time) + time.length));
  // "Do we have" tells of no past.
  const isPast =
    PAST.test(question.replace(/\b(?:do|does|can|will|should|must|to) (?:\p{L}+ )?have\b/giu, ' ')) &&
    !ASKS_WHEN.test(question) &&
    !isOwned &&
    // "Who has the phone next week?"
    !(span && span.from > clock.now);
  const nameless = people?.isDoer && names ? withoutNames(question, names) : question;
  const isPlan = PLAN.test(question);
  const timeless = time ? nameless.replace(time, ' ') : nameless;
  const otherTime = time ? undefined : unknownTimeIn(question, clock);
  const ofOtherTime = otherTime ? askedRecords(nameless.replace(otherTime, ' ')) : undefined;
  // What is open doesn't depend on it.
  const isOver = !ofOtherTime?.states || ofOtherTime.states[0] === 'done' || ofOtherTime.states[0] === 'failed';
  const unknownTime = ofOtherTime?.topic.length === 0 && isOver ? otherTime : undefined;
  // "What has to be done before the fair?" asks for what belongs to the fair.
  const isForThen = !isOver && !ofOtherTime?.kinds && /^before\b/i.test(otherTime ?? '');
  const records =
    // What anybody may look at waits for nobody in particular.
    (asksNeeds && !asksToLook(question)) || isPlan
      ? undefined
      : ofOtherTime?.topic.length === 0 && !isForThen
        ? ofOtherTime
        : askedRecords(timeless);
  const asksNews = !asksNeeds && !isPlan && question.search(NEWS) >= 0;
  const choosing = [NEWS, NEEDS, COURTESY, FRAME, ...(asksWho ? [WORKED] : []), ...(time ? [FINISHED_THEN] : [])];
  // What is planned may be written down with its weekday.
  const kept = time && !isPast && !asksNews && !asksNeeds && !records ? ` ${daysIn(time)} ` : ' ';
  const said = wordsOf(
    choosing.reduce<string>(
      (rest, pattern) => rest.replace(pattern, ' '),
      time ? nameless.replace(time, kept) : nameless,
    ),
  );
  const words = said.some(isOfDeciding) ? said.filter((word) => !MAKING.test(word)) : said;
  const isWhoIs =
    names !== undefined &&
    people !== undefined &&
    WHO_IS.test(question) &&
    wordsOf(withoutNames(question, names)).length === 0;
  const asksSaid = SAID.test(question) && words.every((word) => SAID.test(word) || ANY_WORK.has(word));
  const isGeneral =
    asksSaid ||
    MEMBERS.test(question) ||
    records?.topic.length === 0 ||
    ((time !== undefined || asksNews) && !asksWhere && words.every((word) => ANY_WORK.has(word)));
  return {
    words: isGeneral || unknownTime ? [] : words,
    time,
    unknownTime,
    isPast,
    people,
    records: asksSaid ? undefined : records,
    sort: asksWho || asksWhere || asksNeeds ? undefined : sortIn(words),
    asksSaid,
    asksNews,
    asksWho,
    asksMembers: MEMBERS.test(question) || isWhoIs,
    isWhoIs,
    asksDoer: asksWho && DOER.test(question),
    asksWhy: /\bwhy\b/i.test(question),
    asksNeeds,
  };
}

/** "What is he working on?" is of now, also after a question about yesterday. */
const IS_DOING = /\b(?:is|are|['’]s|['’]re) (?:\p{L}+ )?\p{L}+ing\b/iu;

/** "How many failed?" may mean those of the question before, and "which issues failed?" means all. */
const ASKS_ALL = /\b(?:what|which|any\w*|issues)\b/i;

/** "And why?" needs the question before it. "What shipped this week?" and "When is the launch party?" don't. */
function leansOnLast(question: string, { words, time, records, asksNews, asksNeeds }: Intent): boolean {
  const count = new Set(words).size;
  if (asksNews || asksNeeds) return false;
  const isOfAll = records?.topic.length === 0 && (records.kinds || records.states) && ASKS_ALL.test(question);
  // "This week" points at no question.
  const pointsBack = POINTS_BACK.test(time ? question.replace(time, ' ') : question);
  if (isOfAll && !GOES_ON.test(question) && !pointsBack) return false;
  if (count >= ENOUGH_WORDS) return count < MANY_WORDS && (GOES_ON.test(question) || POINTS_BACK.test(question));
  return (
    GOES_ON.test(question) ||
    pointsBack ||
    (!time && count < 2) ||
    // "How many do we want by February?"
    (ASKS_FURTHER.test(question) && (!time || words.every(isLightWord)))
  );
}

/** What a few words mean together, of which each alone means something else. */
const PHRASES: [RegExp, string][] = [
  // "Our 5 year old van" and "Is it 5 years old?" speak of none.
  [/(?<!\b(?:the|our|my|your|this|that|which) )\b(?:[1-9]|1[0-7])[- ]year[- ]olds?\b/gi, 'child'],
  [/\b(?:in charge of|responsible for|tak(?:es?|ing) care of|look(?:s|ing)? after)\b/gi, 'responsible for'],
  [/\b(?:get|gets|got|getting) rid of\b/gi, 'remove'],
  [/\b(?:go|goes|went|going) live\b/gi, 'launch'],
  [/\b(?:put|puts|putting) off\b/gi, 'postpone'],
  [/\b(?:set|sets|setting) up\b/gi, 'install'],
];

const OFTEN_ASKED = 'what when where which whose much many long often'.split(' ');

/** Two letters in each other's place, as in "how mcuh". */
const SLIPS = new Map(
  OFTEN_ASKED.flatMap((word) =>
    [...word]
      .slice(1)
      .map((letter, at) => [word.slice(0, at) + letter + word[at] + word.slice(at + 2), word] as const)
      .filter(([slip]) => !OFTEN_ASKED.includes(slip)),
  ),
);

/** As people type them. */
const WITHOUT_APOSTROPHE =
  /\b(what|who|where|when|how|that|there|don|didn|doesn|isn|aren|wasn|weren|hasn|haven|couldn|wouldn)([st])\b/gi;

export const inPlainWords = (question: string): string =>
  PHRASES.reduce(
    (text, [phrase, plain]) => text.replace(phrase, plain),
    question
      .replace(/(?<![\p{L}\p{N}.'’-])i(?![\p{L}\p{N}.-])/gu, 'I')
      .replace(/\p{L}+/gu, (word) => SLIPS.get(word.toLowerCase()) ?? word)
      .replace(WITHOUT_APOSTROPHE, "$1'$2"),
  );

export function intentOf(
  typed: string,
  { pinned, last, ...asked }: { pinned?: string; last?: Intent } & Asked = {},
): Intent {
  // No word of a secret is looked up anywhere.
  const plain = inPlainWords(maskSecrets(typed)).replace(/\s+/g, ' ');
  const question = asked.names ? withoutAgentAsked(withApostrophes(plain, asked.names), asked.names) : plain;
  const read: Intent = { ...ownIntent(question, asked), question };
  // "When is he back?" speaks of whom the question before named.
  const { people = [], last: lastPeople = [] } = asked.names ?? {};
  const [whom, ...others] = people.filter(({ id }) => lastPeople.includes(id) && read.people?.ids.includes(id));
  if (whom && others.length === 0 && !read.people?.isDoer && /\b(?:s?he|him)\b/i.test(question)) {
    read.words = [...new Set([...wordsOf(whom.name).slice(0, 1), ...read.words])];
  }
  // "And on the waiting list?" names what is asked about, and asks for nothing that waits.
  const isMere = last !== undefined && GOES_ON.test(question) && !ASKS.test(question);
  const hadSubject = last !== undefined && (last.words.length > 0 || (last.records?.topic.length ?? 0) > 0);
  const own: Intent =
    isMere && hadSubject && read.records?.topic.length === 0
      ? { ...read, records: undefined, words: wordsOf(question.replace(read.time ?? '', ' ')) }
      : read;
  // Whom a text addresses and where its links lead isn't what it is about.
  if (pinned) {
    return { ...own, pinned: maskSecrets(pinned).replace(/(?<!\S)@\p{L}+(?![\w/-])|https?:\/\/[^\s)]+/gu, '') };
  }
  if (!last || !leansOnLast(question, own)) return own;
  // "What is Eva working on?" asks for nothing of the thing that was asked about before.
  const isOfPerson = own.people?.isDoer && own.records?.topic.length === 0 && last.words.length > 0;
  const unnamed = question.replace(own.time ?? '', ' ').replace(/\b(?:s?he|they)\b/gi, ' ');
  if (isOfPerson && !GOES_ON.test(question) && !POINTS_BACK.test(unnamed)) return own;
  // With nothing to search for, the last question's subject was its step.
  const steps = last.words.length === 0 &&
    (own.words.length === 0 || GOES_ON.test(question)) && {
      time: own.time ?? (IS_DOING.test(question) ? undefined : last.time),
      isPast: last.isPast,
      people: own.people ? { ids: own.people.ids, isDoer: last.people?.isDoer ?? true } : last.people,
      records: own.records ? { ...last.records, ...own.records } : last.records,
      asksSaid: last.asksSaid,
      asksNews: last.asksNews,
      asksNeeds: last.asksNeeds,
    };
  // "And Cid?" asks the same of somebody else, and "and in March?" of another time.
  const rest = (asked.names ? withoutNames(question, asked.names) : question).replace(own.time ?? '', ' ');
  if (steps && wordsOf(rest).length === 0) return { ...own, ...steps, words: [] };
  const { words, background = [], isFragment } = last;
  const isWhole = QUESTION_START.test(question);
  const hasSubject = !own.words.every((word) => isOfDeciding(word) || isLightWord(word)) && !POINTS_BACK.test(question);
  const carried = words.filter((word) => !own.words.includes(word));
  const isSame = !ASKS.test(question);
  const before = isSame && last.asksTheSame ? last.before : last.question;
  if (!hasSubject || (last.pinned && !isWhole)) {
    return {
      ...own,
      ...steps,
      carried,
      before,
      asksTheSame: isSame,
      asksSaid: words.length > 0 ? false : own.asksSaid,
      words: [...new Set([...own.words, ...words])],
      background,
      isFragment,
      pinned: last.pinned,
    };
  }
  const earlier = [...new Set([...words, ...background])].filter((word) => !own.words.includes(word));
  const same = isSame && {
    asksWho: last.asksWho,
    asksDoer: last.asksDoer,
    asksWhy: last.asksWhy,
    records: last.records?.topic.length ? { ...last.records, topic: own.words } : own.records,
  };
  return {
    ...own,
    ...steps,
    ...same,
    carried,
    before,
    asksTheSame: isSame,
    background: earlier.slice(0, MAX_BACKGROUND),
    isFragment: !isWhole,
  };
}

/** Else it is a mere subject. */
const ASKS =
  /\b(?:who(?:m|se)?|what|when|where|which|why|how|is|are|was|were|do|does|did|has|have|can|could|may|must|should|will)\b/i;

const QUESTION_START =
  /^(?:(?:who|what|when|where|which|why|how)(?:['’]s| (?:(?:much|many|long|often) )?(?:is|are|was|were|do|does|did|has|have|can|should|will)\b)|(?:is|are|do|does|did|has|have|can|could|should|shall) (?:we|you|there|any(?:one|body))\b|any(?:one|body) knows?\b)/i;

/** How far from the end its mark may stand, with emojis or brackets behind it. Thousands of marks would take seconds. */
const MAX_BEHIND_MARK = 50;
const hasMark = (sentence: string) => /[?？][^\p{L}\p{N}]*$/u.test(sentence.slice(-MAX_BEHIND_MARK));

/** Also when its mark is missing. */
export const isQuestion = (sentence: string) =>
  hasMark(sentence) || (QUESTION_START.test(sentence) && !/[.!]$/.test(sentence));

const MAX_ASIDE = 3;

/** "The plumber comes at 8, can somebody let him in?" tells before it asks. */
const TELLS_FIRST =
  /^(?!\W*(?:for|in|on|at|from|with|to|about|after|before|if|when|while|as|since|because|once|regarding|given|hi|hey|hello|dear|ok|okay|so)\b)(.{12,}?[,;])\s+(?=(?:and |but |so |or )?(?:can|could|would|will|shall|should|may|is|are|do|does|did|has|have|who|what|where|when|which|how|why|any(?:one|body))\b)/isu;

/** A sentence as it tells and as it asks. */
export function clausesOf(sentence: string): string[] {
  const told = hasMark(sentence) ? TELLS_FIRST.exec(sentence)?.[1] : undefined;
  if (!told || isQuestion(told) || wordsOf(told).length < MAX_ASIDE) return [sentence];
  return [told, sentence.slice(told.length).trim()];
}

/** Whether a text asks and tells nothing: a greeting or thanks beside the question doesn't count. */
export function onlyAsks(text: string): boolean {
  const sentences = sentencesOf(text).flatMap(clausesOf);
  return sentences.some(isQuestion) && sentences.every((each) => isQuestion(each) || wordsOf(each).length < MAX_ASIDE);
}
