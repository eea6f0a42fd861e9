/** Whether somebody asks or tells. */
import { sentencesOf } from '../search/passages';
import { wordsOf } from '../search/words';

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

function tells(sentence: string): boolean {
  const told = isQuestion(sentence) ? TELLS_FIRST.exec(sentence)?.[1] : sentence;
  return told !== undefined && !isQuestion(told) && wordsOf(told).length >= MAX_ASIDE;
}

/** Whether a text asks and tells nothing: a greeting or thanks beside the question doesn't count. */
export function onlyAsks(text: string): boolean {
  const sentences = sentencesOf(text);
  return sentences.some(isQuestion) && !sentences.some(tells);
}
