/*
 * Pins down how runs and events are put into short sentences: the preview without Markdown, the
 * wording of activity entries, and the reason why a run hasn't begun.
 */
import { expect, test } from 'vitest';
import { automationActivityMessage, runPreview, waitOf } from './run-texts';

test('a preview is one plain line, of the error first', () => {
  expect(runPreview({ summary: '## Done\n```\ncode\n```\n**Two** [issues](https://example.com)' })).toBe(
    'Done Two issues',
  );
  expect(runPreview({ summary: 'a\\|b ![chart](c.png)' })).toBe('a|b chart');
  expect(runPreview({ summary: 'Done', error: 'Timed out' })).toBe('Timed out');
});

// `#12 timed out` stays, because a heading needs a space after its signs, while the table divider
// in `a | --- | b` marks a report. A blank message falls back to the kind in words.
test.each([
  ['run_completed', 'All fine', 'Run completed'],
  ['run_failed', 'a | --- | b', 'Run failed'],
  ['run_failed', '#12 timed out', '#12 timed out'],
  ['run_failed', ' ', 'run failed'],
  ['trigger_fired', 'An event came: ## Fix', 'An event came: ## Fix'],
  ['run_skipped', 'Left out: ## Fix', 'Left out: ## Fix'],
  ['run_queued', '# Report', 'Run completed'],
])('%s with %j reads %j', (kind, message, sentence) => {
  expect(automationActivityMessage({ kind, message })).toBe(sentence);
});

test('a run says what it waits for only until it begins', () => {
  const event = (kind: string, runId: string) => ({
    id: kind,
    kind,
    runId,
    message: 'The laptop is offline.',
    createdAt: 1,
  });
  // The newest event comes first. For run b the start therefore hides the older wait, even with
  // the status `queued`.
  const events = [
    event('run_started', 'b'),
    event('run_waiting', 'a'),
    event('run_queued', 'a'),
    event('run_waiting', 'b'),
  ];
  expect(waitOf({ id: 'a', status: 'queued' }, events)).toBe('The laptop is offline.');
  expect(waitOf({ id: 'a', status: 'running' }, events)).toBeUndefined();
  expect(waitOf({ id: 'b', status: 'queued' }, events)).toBeUndefined();
});
