import { isFailure } from '../../../common/failure-codes';
import type { Question, useConfirm } from '../../kit/use-confirm';

type Choose = ReturnType<typeof useConfirm>['choose'];

/**
 * Sends a git request. Where the server asks something first, it goes out again with the person's answer; without one
 * this answers undefined, and nothing has happened.
 */
export async function sendConfirmed<T>(
  choose: Choose,
  send: (confirmed: string[]) => Promise<T>,
): Promise<T | undefined> {
  const confirmed: string[] = [];
  for (;;) {
    try {
      return await send(confirmed);
    } catch (failure) {
      const isChoice = isFailure(failure, 'needs_choice');
      if (!isChoice && !isFailure(failure, 'needs_confirmation')) throw failure;
      const [sentence = '', action = '', other] = (failure as Error).message.split('\n');
      const question = questionOf(sentence);
      const choice = await choose(isChoice ? { ...question, action, other } : question);
      if (!choice) return undefined;
      confirmed.push(isChoice ? `${sentence} ${choice === 'action' ? action : other}` : sentence);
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
