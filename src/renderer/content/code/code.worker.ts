import { answerQuestions } from '../../lib/ask-worker';
import { splitHighlightedLines } from './code-html';
import { highlightText } from './highlight-text';
import { inPieces } from './in-pieces';
import { type DiffFormat, renderDiff } from './render-diff';

export type CodeQuestion =
  | { kind: 'code'; text: string; language?: string }
  | { kind: 'diff'; patch: string; format: DiffFormat; withNames: boolean };

/** Each has cells of its own, which take longer to lay out than lines of code. */
const ROWS_PER_PIECE = 16;

answerQuestions((question: CodeQuestion) => {
  if (question.kind === 'code') return inPieces(splitHighlightedLines(highlightText(question.text, question.language)));
  const { patch, format, withNames } = question;
  return inPieces(renderDiff(patch, format, withNames), ROWS_PER_PIECE);
});
