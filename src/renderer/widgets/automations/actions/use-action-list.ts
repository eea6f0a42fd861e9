/*
 * Offers edits of a list of actions that the caller owns, and fills in suggested texts when they
 * arrive. All changes go through `change`, which starts from the newest list in a ref and not from
 * the one of the last render. A pending suggestion is tracked by a small `place` object shared
 * between `suggest` and `remove`, so its index can move while the request runs.
 */
import { useLayoutEffect, useRef, useState } from 'react';
import type { AutomationAction, NotificationTemplate } from '../../../../common/automations';
import { suggestNotificationTemplate } from '../../../api/automations';
import { failureText, useAnswersFor } from '../../../lib/resource';

/** What somebody has written there since the suggestion was asked for stays. */
function filledWith(action: AutomationAction, asked: AutomationAction, { title, body }: NotificationTemplate) {
  // A notify action takes both texts. Any other type takes a single message, which is the title if
  // the body is empty.
  const fields = Object.entries(action.type === 'notify' ? { title, body } : { message: body || title });
  // A field is filled only if the action had it when asking and its value is still identical. An
  // edited title stays, while an untouched body is replaced.
  const isAsBefore = (field: string) => field in asked && Reflect.get(action, field) === Reflect.get(asked, field);
  return { ...action, ...Object.fromEntries(fields.filter(([field]) => isAsBefore(field))) };
}

/** The edits of a list of actions. A suggestion that comes late fills the action that asked, wherever it stands by then. */
export function useActionList(actions: AutomationAction[], onChange: (actions: AutomationAction[]) => void) {
  const latest = useRef({ actions, onChange });
  useLayoutEffect(() => {
    latest.current = { actions, onChange };
  });
  /** The places of the actions that wait for a suggestion; -1 for one that was removed meanwhile. */
  const [waiting, setWaiting] = useState<{ index: number }[]>([]);
  const [error, setError] = useState('');
  const answersFor = useAnswersFor(null);

  const change = (next: (held: AutomationAction[]) => AutomationAction[]) => {
    // Updates the ref before the caller renders, so a second edit in the same event builds on the
    // first and does not overwrite it.
    latest.current.actions = next(latest.current.actions);
    latest.current.onChange(latest.current.actions);
  };
  return {
    error,
    isSuggesting: (index: number) => waiting.some((place) => place.index === index),
    add: (action: AutomationAction) => change((held) => [...held, action]),
    replace: (index: number, action: AutomationAction) => change((held) => held.with(index, action)),
    remove(index: number) {
      for (const place of waiting) {
        // Changes the shared object in place, because the running `suggest` holds the same one.
        // With a suggestion pending at 2, removing 0 moves it to 1, and removing 2 sets -1, which
        // matches no action.
        if (place.index >= index) place.index = place.index === index ? -1 : place.index - 1;
      }
      change((held) => held.toSpliced(index, 1));
    },
    async suggest(index: number, samplePayload: unknown, intent = '') {
      const place = { index };
      // Kept from before the request, as the state that `filledWith` compares with when the answer
      // comes.
      const asked = latest.current.actions[index]!;
      setError('');
      setWaiting((held) => [...held, place]);
      await answersFor(
        () => suggestNotificationTemplate({ samplePayload, intent: intent.trim() || undefined }),
        (template) =>
          change((held) => held.map((each, at) => (at === place.index ? filledWith(each, asked, template) : each))),
      ).catch((failure) => setError(failureText(failure, 'Failed to generate a template')));
      // Compares by identity because the index may have moved. The failure is caught above, so the
      // place is cleared in that case as well.
      setWaiting((held) => held.filter((each) => each !== place));
    },
  };
}
