import type { FailureCode } from '../../../common/failure-codes';

/** What the person has chosen among some answers. The same request goes through once it brings along which. */
export function requireChoice<T extends string>(question: string, answers: T[], confirmed: string[]): T {
  const chosen = answers.find((answer) => confirmed.includes(`${question} ${answer}`));
  if (chosen) return chosen;
  const code: FailureCode = 'needs_choice';
  throw Object.assign(new Error([question, ...answers].join('\n')), { code });
}

/** What the person has to agree to first. The same request goes through once it brings this very sentence along. */
export function requireConfirmation(question: string, confirmed: string[]): void {
  if (confirmed.includes(question)) return;
  const code: FailureCode = 'needs_confirmation';
  throw Object.assign(new Error(question), { code });
}
