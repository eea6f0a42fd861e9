/** What a question is about, and which steps it asks for. */
import { maskSecrets } from '../masking/mask-secrets';
import { sentencesOf } from '../search/passages';
import { wordsOf } from '../search/words';
import { NAMED_TIME } from './time-span';

export interface Intent {
  /** To search for, in their order. */
  words: string[];
  /** Those of the conversation so far, beside a subject of its own. They choose among its hits, and make none. */
  background?: string[];
  /** It is no whole question ("And the cost?"), so where its own words find nothing, the background counts as they do. */
  isFragment?: boolean;
  /** The text that it is asked about. */
  pinned?: string;
  /** The time that it names, in its own words. */
  time?: string;
  /** It asks what shipped or changed. */
  asksNews: boolean;
  asksWho: boolean;
  asksWhy: boolean;
  /** It asks what waits for the asker. */
  asksNeeds: boolean;
}

/** Every decision is indexed under these, so they help to find the right one and are no subject. */
export const isOfDeciding = (word: string) => /^deci(?:de[ds]?|sions?)$/.test(word);

const FINISHED = '(?:shipped|changed|finished|merged|landed|released)';
const NEWS = new RegExp(
  [
    `(?:what(?:['’]s| has| have| was| got)?|anything)(?: we| been| the team| else| just)* ${FINISHED}`,
    'what did (?:we|the team) (?:ship|change|finish|merge|land|release)',
    "(?:what['’]s|what is|anything) new",
    'what (?:happened|(?:got|was) done)(?=\\W*$)',
    'what (?:has|have|is|are) (?:we|the team|everyone|everybody)(?: been)? working on',
    '(?:latest|newest) (?:changes|news|updates)',
    '(?:summar(?:y of|i[sz]e)|sum up|recap) the week',
  ]
    .map((phrase) => `\\b${phrase}\\b`)
    .join('|'),
  'gi',
);
/** As in "Which issues shipped today?". Without a time they are words like any other. */
const FINISHED_THEN = new RegExp(`\\b(?:${FINISHED}|happened)\\b`, 'gi');
const NEEDS =
  /\b(?:(?:needs?|requires?|wants?) )?my (?:attention|to-?\s?dos?|(?:open )?tasks)\b|\b(?:needs me|wait(?:s|ing) (?:for|on) me|on my plate)\b|\bwhat (?:should|must|do) I (?:(?:need|have) to )?(?:do|work on|look at|review)(?= (?:today|now|next|first|this week)\b|\W*$)/gi;
const WHO = /(?:^|[,;:.?!] |\b(?:and|but|so|by|know|me) )whom?\b/i;
const WORKED = /\b(?:work(?:ed|s|ing)? on|worked|touched)\b/gi;
const COURTESY =
  /\b(?:(?:any|some)(?:one|body)(?: here)? (?:knows?|remembers?|recalls?)|do (?:we|you) (?:know|remember|recall)|(?:tell|remind|show|give) (?:me|us)|^(?:list|show|find|explain)(?: all)?|any idea|please)\b/gi;
/** They say what kind of answer is wanted, which an answer seldom repeats. As rare words they would outweigh the subject. */
const FRAME =
  /\b(?:how (?:long|many|much|often|come)|what time(?= (?:is|are|was|do|does|did)\b)|still|current(?:ly)?|latest|newest|actually|really|usually|do (?:we|you|they)(?: still)? use)\b/gi;
/** Beside a time they ask for everything that happened in it. */
const ANY_WORK = new Set(
  `activity anything catch done everyone everybody get give going got happen happened happening news progress recap
   summarise summarize summary team up update updates work worked working`.split(/\s+/),
);
const GOES_ON = /^\W*(?:and|but|so|also|then|what about|how about)\b/i;
const POINTS_BACK =
  /\b(?:it|its|that|this|those|these|they|them|their|he|she|his|her|else|more|reasons?|details?|exactly|mean|explain|examples?)\b/i;
const ASKS_FURTHER = /\b(?:why|much|many|long)\b/i;
const ENOUGH_WORDS = 3;
const MAX_BACKGROUND = 8;

function ownIntent(question: string): Intent {
  const time = NAMED_TIME.exec(question)?.[0].toLowerCase();
  const [asksNews, asksNeeds, asksWho] = [question.search(NEWS) >= 0, question.search(NEEDS) >= 0, WHO.test(question)];
  const choosing = [
    NEWS,
    NEEDS,
    NAMED_TIME,
    COURTESY,
    FRAME,
    ...(asksWho ? [WORKED] : []),
    ...(time ? [FINISHED_THEN] : []),
  ];
  const words = wordsOf(choosing.reduce((text, pattern) => text.replace(pattern, ' '), question));
  const isGeneral = (time !== undefined || asksNews) && words.every((word) => ANY_WORK.has(word));
  return { words: isGeneral ? [] : words, time, asksNews, asksWho, asksWhy: /\bwhy\b/i.test(question), asksNeeds };
}

/** "And why?" needs the question before it. "What shipped this week?" and "When is the launch party?" don't. */
function leansOnLast(question: string, { words, time, asksNews, asksNeeds }: Intent): boolean {
  const count = new Set(words).size;
  if (count >= ENOUGH_WORDS || asksNews || asksNeeds) return false;
  return GOES_ON.test(question) || (!time && (count < 2 || POINTS_BACK.test(question) || ASKS_FURTHER.test(question)));
}

export function intentOf(typed: string, { pinned, last }: { pinned?: string; last?: Intent } = {}): Intent {
  // No word of a secret is looked up anywhere.
  const question = maskSecrets(typed).replace(/\s+/g, ' ');
  const own = ownIntent(question);
  // Whom a text addresses and where its links lead isn't what it is about.
  if (pinned) {
    return { ...own, pinned: maskSecrets(pinned).replace(/(?<!\S)@\p{L}+(?![\w/-])|https?:\/\/[^\s)]+/gu, '') };
  }
  if (!last || !leansOnLast(question, own)) return own;
  // With nothing to search for, the last question's subject was its step.
  const steps = last.words.length === 0 &&
    (own.words.length === 0 || GOES_ON.test(question)) && {
      time: own.time ?? last.time,
      asksNews: last.asksNews,
      asksNeeds: last.asksNeeds,
    };
  const { words, background = [], isFragment } = last;
  const isWhole = QUESTION_START.test(question);
  const hasSubject = !own.words.every(isOfDeciding) && !POINTS_BACK.test(question);
  if (!hasSubject || (last.pinned && !isWhole)) {
    return {
      ...own,
      ...steps,
      words: [...new Set([...own.words, ...words])],
      background,
      isFragment,
      pinned: last.pinned,
    };
  }
  const before = [...new Set([...words, ...background])].filter((word) => !own.words.includes(word));
  return { ...own, ...steps, background: before.slice(0, MAX_BACKGROUND), isFragment: !isWhole };
}

const QUESTION_START =
  /^(?:(?:who|what|when|where|which|why|how)(?:['’]s| (?:(?:much|many|long|often) )?(?:is|are|was|were|do|does|did|has|have|can|should|will)\b)|(?:is|are|do|does|did|has|have|can|could|should|shall) (?:we|you|there|any(?:one|body))\b|any(?:one|body) knows?\b)/i;

/** Also when its mark is missing. */
export const isQuestion = (sentence: string) =>
  /[?？][^\p{L}\p{N}]*$/u.test(sentence) || (QUESTION_START.test(sentence) && !/[.!]$/.test(sentence));

const MAX_ASIDE = 3;

/** Whether a text asks and tells nothing: a greeting or thanks beside the question doesn't count. */
export function onlyAsks(text: string): boolean {
  const sentences = sentencesOf(text);
  return sentences.some(isQuestion) && sentences.every((each) => isQuestion(each) || wordsOf(each).length < MAX_ASIDE);
}
