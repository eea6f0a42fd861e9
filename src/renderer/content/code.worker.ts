import { answerQuestions } from './ask-worker';
import { highlightText } from './highlight-text';
import { type DiffFormat, renderDiff } from './render-diff';

export type CodeQuestion =
  | { kind: 'code'; text: string; language?: string }
  | { kind: 'diff'; patch: string; format: DiffFormat; withNames: boolean };

answerQuestions((question: CodeQuestion) =>
  question.kind === 'code'
    ? highlightText(question.text, question.language)
    : renderDiff(question.patch, question.format, question.withNames),
);
