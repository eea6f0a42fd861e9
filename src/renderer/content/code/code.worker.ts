import { answerQuestions } from '../../lib/ask-worker';
import { splitHighlightedLines } from './code-html';
import { highlightText } from './highlight-text';
import { inPieces } from './in-pieces';
import { type DiffFormat, renderDiff } from './render-diff';

export type CodeQuestion =
  | { kind: 'code'; text: string; language?: string }
  | { kind: 'diff'; patch: string; format: DiffFormat; withNames: boolean };

/** A row with both sides is two lines, and they wrap. */
const PAIRS_PER_PIECE = 16;

answerQuestions((question: CodeQuestion) => {
  if (question.kind === 'code') return inPieces(splitHighlightedLines(highlightText(question.text, question.language)));
  const { patch, format, withNames } = question;
  return inPieces(renderDiff(patch, format, withNames), format === 'side-by-side' ? PAIRS_PER_PIECE : undefined);
});
