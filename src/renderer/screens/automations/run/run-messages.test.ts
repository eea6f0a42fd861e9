import { expect, test } from 'vitest';
import type { RunTranscriptEntry } from '../../../../common/automations';
import { transcriptToMessages } from './run-messages';

const ENTRIES: RunTranscriptEntry[] = [
  { kind: 'user', text: 'The prompt' },
  { kind: 'thinking', text: 'Hm' },
  { kind: 'assistant', text: ' ' },
  { kind: 'tool_start', callId: 'a', name: 'Bash', detail: 'ls' },
  { kind: 'tool_start', callId: 'b', name: '' },
  { kind: 'tool_start', callId: '', name: 'Read', path: 'a.txt' },
  { kind: 'tool_done', callId: 'b', name: '', isError: true },
  { kind: 'tool_done', callId: 'a', name: 'Bash', detail: 'x' },
  { kind: 'tool_done', callId: '', name: 'Read' },
  { kind: 'error', text: 'Lost' },
];

test.each([
  [true, 'streaming'],
  [false, 'error'],
])('calls pair by id; in a run that is live: %s, an open one is %s', async (live, open) => {
  expect(
    (await transcriptToMessages(ENTRIES, live)).map(({ id, toolName, content, status }) => [
      id,
      toolName,
      content,
      status,
    ]),
  ).toEqual([
    ['t0', undefined, '', 'done'],
    ['t1', 'Bash', '$ ls\n\nx', 'done'],
    ['t2', 'tool', 'Done', 'error'],
    ['t3', 'Read', 'a.txt', open],
    ['t4', 'Read', 'Done', 'done'],
    ['t5', undefined, 'Lost', 'error'],
  ]);
});
