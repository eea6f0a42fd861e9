import { codedError } from './coded-error';

/** What the person has chosen among some answers. The same request goes through once it brings along which. */
export function requireChoice<T extends string>(question: string, answers: T[], confirmed: string[]): T {
  const chosen = answers.find((answer) => confirmed.includes(`${question} ${answer}`));
  if (chosen) return chosen;
  throw codedError([question, ...answers].join('\n'), 'needs_choice');
}

/** What the person has to agree to first. The same request goes through once it brings this very sentence along. */
export function requireConfirmation(question: string, confirmed: string[]): void {
  if (confirmed.includes(question)) return;
  throw codedError(question, 'needs_confirmation');
}
