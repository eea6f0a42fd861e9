import { expect, test } from 'vitest';
import { trigger } from '../../../testing/automation-records';
import { draftFromTrigger, parseValue, type TriggerDraft, triggerInputFromDraft } from './trigger-draft';

const inputOf = (fields: Partial<TriggerDraft>) => triggerInputFromDraft({ ...draftFromTrigger(), ...fields });

test.each<[Partial<TriggerDraft>, string]>([
  [{ time: '' }, 'FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR;BYHOUR=9;BYMINUTE=0'],
  [{ preset: 'daily', time: '00:05' }, 'FREQ=DAILY;BYHOUR=0;BYMINUTE=5'],
  [{ preset: 'weekly', weekday: 'WE', time: '17:30' }, 'FREQ=WEEKLY;BYDAY=WE;BYHOUR=17;BYMINUTE=30'],
  [{ preset: 'monthly', time: '08:05' }, 'FREQ=MONTHLY;BYMONTHDAY=1;BYHOUR=8;BYMINUTE=5'],
  [{ preset: 'custom', customRrule: ' rrule:FREQ=HOURLY ' }, 'FREQ=HOURLY'],
])('%j is sent as %s', (fields, rrule) => {
  expect(inputOf({ ...fields, timezone: ' ' })).toMatchObject({ rrule, timezone: 'UTC' });
});

test.each<[Partial<TriggerDraft>, string]>([
  [{ preset: 'custom', customRrule: 'RRULE:' }, 'Choose when it should run.'],
  [{ kind: 'composio_event' }, 'Choose the integration to listen to.'],
  [{ kind: 'composio_event', connectionId: 'c', triggerSlug: ' ' }, 'Choose the event that starts a run.'],
  [{ kind: 'composio_event', connectionId: 'c', triggerSlug: 'PR', configText: '{"half' }, 'must be a JSON object.'],
])('%j is refused', (fields, sentence) => expect(() => inputOf(fields)).toThrow(sentence));

test('typed values are JSON only where they look like it', () => {
  const typed = ['-1.5', '007', '1e3', 'true', 'True', '"42"', '[1, 2]', '{oops', '  '];
  expect(typed.map(parseValue)).toEqual([-1.5, '007', '1e3', true, 'True', '42', [1, 2], '{oops', '']);
});

test('an event trigger that is saved unchanged stays what it was, texts that look like numbers included', () => {
  const eventFilter = {
    all: [
      ...['42', 'true', '[a]', ' padded', 42, null].map((equals) => ({ path: 'a', equals })),
      { path: 'b', exists: false },
    ],
    any: [{ path: 'labels', contains: [1, 2] }],
  };
  const config = { repo: 'payouts', concurrencyKey: 'pr-{{number}}', scheduleAnchorAt: 5 };
  const stored = trigger({ kind: 'composio_event', connectionId: 'c', composioTriggerSlug: 'PR', config, eventFilter });
  const draft = draftFromTrigger(stored);
  expect(triggerInputFromDraft(draft)).toEqual({
    kind: 'composio_event',
    enabled: true,
    connectionId: 'c',
    triggerSlug: 'PR',
    triggerConfig: { repo: 'payouts' },
    concurrencyKey: 'pr-{{number}}',
    eventFilter,
  });
  const blank = { ...draft, allRows: [{ path: ' ', op: 'equals' as const, value: 'x' }], anyRows: [] };
  expect(triggerInputFromDraft(blank).eventFilter).toEqual({});
});
