/** For tests: transcripts in which anything may come, change or go at any place, but mostly at the end. */
import type { ChatMessage } from '../../../common/chat';

const PATCH = 'diff --git a/a.ts b/a.ts\n--- a/a.ts\n+++ b/a.ts\n@@ -1 +1 @@\n-a\n+b';
const WORK: Partial<ChatMessage>[] = [
  { role: 'assistant', content: 'Words' },
  { role: 'assistant', content: 'Words', thinking: 'Hmm' },
  { role: 'assistant', content: 'Words', thinking: 'Hmm' },
  { role: 'assistant', thinking: 'Hmm' },
  { role: 'assistant', status: 'streaming' },
  { role: 'assistant', content: 'Result', space: { origin: 'space' } },
  { role: 'tool', toolName: 'Bash' },
  { role: 'tool', toolName: 'Bash', status: 'streaming' },
  { role: 'tool', toolName: 'Edit', diffPatch: PATCH },
  { role: 'tool', toolName: 'TodoWrite', todos: [{ id: '1', content: 'Test', status: 'pending' }] },
];
const REST: Partial<ChatMessage>[] = [
  { role: 'user', content: 'Do it', senderUserId: 'u' },
  { role: 'user', content: 'Do it', senderUserId: 'u', space: { origin: 'space' } },
  { role: 'user', content: 'Hello', senderUserId: 'u', agentId: 'space' },
  { role: 'system', content: 'A note', agentId: undefined },
  { role: 'assistant', content: 'A plan', planStatus: 'pending' },
];

/** The same for each seed. */
export function* playedTranscript(seed: number, rounds = 80): Generator<ChatMessage[]> {
  let state = seed * 7919;
  const random = (below: number) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
  let count = 0;
  const next = (ts: number) => {
    const kinds = random(12) ? WORK : REST;
    const agentId = random(30) ? 'a' : 'b';
    const fields = { id: `m${count++}`, roomId: 'r', ts, agentId, content: '', status: 'done' } as const;
    return { ...fields, ...kinds[random(kinds.length)] } as ChatMessage;
  };
  let messages: ChatMessage[] = [];
  for (let round = 0; round < rounds; round++) {
    const at = random(5) ? messages.length - 1 - random(3) : random(messages.length || 1);
    const held = messages[at];
    const change = random(20);
    if (change === 0) messages = [next(-round), ...messages];
    else if (change === 1) messages = messages.filter((message) => message !== held);
    else if (change < 8 && held) messages = messages.with(at, { ...held, status: 'done', reverted: change === 2 });
    else messages = [...messages, ...Array.from({ length: 1 + random(15) }, () => next(count))];
    yield messages;
  }
}
