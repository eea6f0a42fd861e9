import type { FailureCode } from '../../../common/failure-codes';

/** What the person has to agree to first. The same request goes through once it brings this very sentence along. */
export function requireConfirmation(question: string, confirmed: string[]): void {
  if (confirmed.includes(question)) return;
  const code: FailureCode = 'needs_confirmation';
  throw Object.assign(new Error(question), { code });
}
