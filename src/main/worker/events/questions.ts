/*
 * Finds the questions that an agent's tool call puts to people and brings their many shapes into
 * one. In `questionsFromToolCall` the tool's name decides whether a single argument counts or just
 * a `questions` list. Texts are trimmed, questions without words are dropped, and those that bring
 * no id are numbered.
 */
import { isObject, type JsonRecord } from '../../../common/json-record';
import type { ClarifyingQuestion } from '../../../common/worker';
import { asRecord, asText, bareToolName, firstPresent } from './json';

/**
 * `bareToolName` leaves underscores in place, so spellings with and without them are listed. Only
 * the beginning has to match.
 */
const QUESTION_TOOL_RE =
  /^(askuserquestion|askfollowupquestion|askquestion|ask_user|ask_followup_question|ask_user_question|clarify|question|userinput|getinput)/;

type QuestionOption = NonNullable<ClarifyingQuestion['options']>[number];

export function isQuestionTool(name: string): boolean {
  return QUESTION_TOOL_RE.test(bareToolName(name));
}

/**
 * The questions that a call asks people. Only a question tool may put its single question into a plain argument: many
 * other tools take a `query` or a `prompt` that is meant for nobody here.
 */
export function questionsFromToolCall(name: string, args: unknown): ClarifyingQuestion[] {
  return isQuestionTool(name) ? parseQuestionToolArgs(args) : questionList(asRecord(args)?.questions);
}

export function parseQuestionToolArgs(args: unknown): ClarifyingQuestion[] {
  const record = asRecord(args);
  if (!record) return [];
  // A list with nothing usable in it falls through to the single question.
  const listed = questionList(record.questions);
  if (listed.length > 0) return listed;
  // An empty `question` hides a filled `prompt`, since `firstPresent` passes over only absent and
  // null values.
  const question = asText(firstPresent(record, ['question', 'prompt', 'query', 'message'])).trim();
  return question ? [{ id: 'q-1', question, ...questionExtras(record) }] : [];
}

function questionList(list: unknown): ClarifyingQuestion[] {
  if (!Array.isArray(list)) return [];
  return list.flatMap((entry: unknown, index) => {
    // Counted by place in the list, so skipped entries leave gaps: after a blank third entry comes
    // `q-4`.
    const id = `q-${index + 1}`;
    if (typeof entry === 'string') return entry.trim() ? [{ id, question: entry.trim() }] : [];
    if (!isObject(entry)) return [];
    const question = asText(firstPresent(entry, ['question', 'prompt', 'text', 'title'])).trim();
    // An id that is empty, 0 or null gives way to the number; 9 becomes the text `9`.
    return question ? [{ id: asText(entry.id || id), question, ...questionExtras(entry) }] : [];
  });
}

function questionExtras(record: JsonRecord): Omit<ClarifyingQuestion, 'id' | 'question'> {
  const options = Array.isArray(record.options)
    ? record.options.flatMap((option) => parseQuestionOption(option) ?? [])
    : [];
  // Spreading `false` adds no key, so `header` is left out when it is no text, and `options` when
  // none is usable. `multiSelect` is there either way.
  return {
    ...(typeof record.header === 'string' && { header: record.header.trim() }),
    ...(options.length > 0 && { options }),
    multiSelect: Boolean(record.multiSelect),
  };
}

function parseQuestionOption(option: unknown): QuestionOption | undefined {
  if (typeof option === 'string') return option.trim() ? { label: option.trim() } : undefined;
  if (!isObject(option)) return undefined;
  const label = asText(firstPresent(option, ['label', 'text', 'title'])).trim();
  if (!label) return undefined;
  return typeof option.description === 'string' ? { label, description: option.description.trim() } : { label };
}
