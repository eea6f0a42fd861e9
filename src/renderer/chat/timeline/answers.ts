/** How the answers to an agent's questions stand in a message of the person who gave them. */
import type { ClarifyingQuestion } from '../../../common/worker';

export interface Answer {
  question: string;
  answer: string;
}

/** The questions as their answers name them: two of a card may have the same words under different headers. */
export const namesOf = (questions: ClarifyingQuestion[]): string[] =>
  questions.map(({ header, question }) =>
    header && questions.filter((other) => other.question === question).length > 1 ? `${header}: ${question}` : question,
  );

const headOf = (name: string) => `**${name}**\n`;

export const writeAnswers = (answers: Answer[]): string =>
  answers.map(({ question, answer }) => headOf(question) + answer).join('\n\n');

/** Null for any other text: people type asterisks too, and an answer may hold blank lines, so only the questions tell. */
export function readAnswers(text: string, questions: ClarifyingQuestion[]): Answer[] | null {
  const answers: Answer[] = [];
  const names = namesOf(questions);
  for (let rest = text; rest; ) {
    const question = names.find((name) => rest.startsWith(headOf(name)));
    if (question === undefined) return null;
    const start = headOf(question).length;
    const next = names.map((name) => rest.indexOf(`\n\n${headOf(name)}`, start));
    const end = Math.min(...next.filter((at) => at >= 0), rest.length);
    answers.push({ question, answer: rest.slice(start, end) });
    rest = rest.slice(end + 2);
  }
  return answers;
}

/** Which of the questions that were asked the text answers. */
export const answeredBy = (text: string, asked: ClarifyingQuestion[][]): ClarifyingQuestion[] | undefined =>
  text.startsWith('**') ? asked.findLast((questions) => readAnswers(text, questions)) : undefined;
