import { answerQuestions } from '../../lib/ask-worker';
import { splitHighlightedLines } from './code-html';
import { highlightText } from './highlight-text';
import { inPieces } from './in-pieces';
import { type DiffFormat, renderDiff } from './render-diff';

export type CodeQuestion =
  | { kind: 'code'; text: string; language?: string }
  | { kind: 'diff'; patch: string; format: DiffFormat; withNames: boolean };

answerQuestions((question: CodeQuestion) =>
  inPieces(
    question.kind === 'code'
      ? splitHighlightedLines(highlightText(question.text, question.language))
      : renderDiff(question.patch, question.format, question.withNames),
  ),
);
