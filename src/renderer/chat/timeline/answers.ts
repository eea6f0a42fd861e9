/** How the answers to an agent's questions stand in a message of the person who gave them. */
import type { ClarifyingQuestion } from '../../../common/worker';

interface Answer {
  question: string;
  answer: string;
}

const headOf = (question: string) => `**${question}**\n`;

/** `answers` are given as question and answer; empty ones are left out. */
export const writeAnswers = (answers: Record<string, string>): string =>
  Object.entries(answers)
    .filter(([, answer]) => answer)
    .map(([question, answer]) => headOf(question) + answer)
    .join('\n\n');

/** Null for any other text: people type asterisks too, and an answer may hold blank lines, so only the questions tell. */
export function readAnswers(text: string, questions: ClarifyingQuestion[]): Answer[] | null {
  const answers: Answer[] = [];
  for (let rest = text; rest; ) {
    const asked = questions.find(({ question }) => rest.startsWith(headOf(question)));
    if (!asked) return null;
    const start = headOf(asked.question).length;
    const next = questions.map(({ question }) => rest.indexOf(`\n\n${headOf(question)}`, start));
    const end = Math.min(...next.filter((at) => at >= 0), rest.length);
    answers.push({ question: asked.question, answer: rest.slice(start, end) });
    rest = rest.slice(end + 2);
  }
  return answers;
}

/** Which of the questions that were asked the text answers. */
export const answeredBy = (text: string, asked: ClarifyingQuestion[][]): ClarifyingQuestion[] | undefined =>
  text.startsWith('**') ? asked.findLast((questions) => readAnswers(text, questions)) : undefined;
