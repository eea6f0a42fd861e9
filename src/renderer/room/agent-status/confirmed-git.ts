import { isFailure } from '../../../common/failure-codes';
import type { Question } from '../../kit/use-confirm';

type Ask = (question: Question) => Promise<boolean>;

/**
 * Sends a git request. Where the server asks something first, it goes out again with the person's yes; a no answers
 * undefined, and nothing has happened.
 */
export async function sendConfirmed<T>(ask: Ask, send: (confirmed: string[]) => Promise<T>): Promise<T | undefined> {
  const confirmed: string[] = [];
  for (;;) {
    try {
      return await send(confirmed);
    } catch (failure) {
      if (!isFailure(failure, 'needs_confirmation')) throw failure;
      const sentence = (failure as Error).message;
      if (!(await ask(questionOf(sentence)))) return undefined;
      confirmed.push(sentence);
    }
  }
}

/** "Bolt is working in this folder. Stash …?": the last sentence asks, and begins with what the button does. */
function questionOf(sentence: string): Question {
  const start = sentence.lastIndexOf('. ') + 2;
  const title = sentence.slice(start === 1 ? 0 : start);
  const action = title.split(' ')[0]!;
  return { title, text: sentence.slice(0, Math.max(0, start - 1)), action, danger: action === 'Discard' };
}
