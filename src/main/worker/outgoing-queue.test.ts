import { expect, it } from 'vitest';
import type { AgentEvent } from '../../common/worker';
import { enqueue, type Outgoing } from './outgoing-queue';

const say = (event: AgentEvent, agentId = 'a'): Outgoing => ({
  event: 'worker:agent-event',
  payload: { roomId: 'r', agentId, event },
});
const tool = (callId: string) => say({ kind: 'tool_start', callId, name: 'Read', detail: '' });
const ids = (queue: Outgoing[]) =>
  queue.map(({ payload }) => {
    const { event } = payload as { event: AgentEvent };
    return 'callId' in event ? event.callId : 'text' in event ? event.text : '';
  });

it('keeps 500 events and loses texts that later ones repeat before anything else', () => {
  const queue: Outgoing[] = [];
  // Thought 1 ended without a last word: nothing later repeats it.
  const thoughts = ['first', 'first thought', 'second', 'second thought'];
  for (const text of thoughts) enqueue(queue, say({ kind: 'thinking_delta', text }));
  enqueue(queue, say({ kind: 'thinking_delta', text: 'second thought of another' }, 'b'));
  for (let n = 0; n < 497; n++) enqueue(queue, tool(`call ${n}`));
  expect(queue).toHaveLength(500);
  expect(ids(queue).slice(0, 4)).toEqual(['first thought', 'second thought', 'second thought of another', 'call 0']);
});

it('puts one gap where a run has lost events, and keeps its conversation and its end', () => {
  const queue: Outgoing[] = [];
  const events = [say({ kind: 'session', sessionId: 's' }), tool('1'), tool('2'), say({ kind: 'done', result: '' })];
  for (let n = 0; n < 600; n++) events.push(say({ kind: 'tool_start', callId: `${n}`, name: 'Read', detail: '' }, 'b'));
  for (const [seq, { event, payload }] of events.entries())
    enqueue(queue, { event, payload: { ...payload, seq } } as Outgoing);
  expect(queue).toHaveLength(500);
  expect(queue.slice(0, 5).map(({ payload }) => payload)).toMatchObject([
    { agentId: 'a', seq: 0, event: { kind: 'session' } },
    { agentId: 'a', seq: 2, event: { kind: 'gap' } },
    { agentId: 'a', seq: 3, event: { kind: 'done' } },
    { agentId: 'b', seq: 107, event: { kind: 'gap' } },
    { agentId: 'b', seq: 108, event: { kind: 'tool_start' } },
  ]);
});

it('loses no word of a reply whose later messages don’t repeat the earlier ones', () => {
  const queue: Outgoing[] = [];
  const reply = Array.from({ length: 300 }, (_, n) => `Word ${n}. `);
  let from = 0;
  for (const text of reply) {
    enqueue(queue, say({ kind: 'assistant_delta', text: text.slice(0, 5), from }));
    enqueue(queue, say({ kind: 'assistant_final', text, from }));
    enqueue(queue, tool(text));
    from += text.length;
  }
  for (let n = 0; n < 600; n++) enqueue(queue, tool(`call ${n}`));
  const texts = queue.flatMap(({ payload }) => ('event' in payload && 'text' in payload.event ? payload.event : []));
  expect(texts).toEqual([{ kind: 'assistant_final', text: reply.join(''), from: 0 }]);
});
