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

it('takes no later message of a reply for a repetition of an earlier one, and says that something got lost', () => {
  const queue: Outgoing[] = [];
  const pieces = [{ text: 'O' }, { text: 'On' }, { text: 'One', from: 9 }];
  for (const piece of pieces) enqueue(queue, say({ kind: 'assistant_delta', ...piece }));
  for (let n = 0; n < 497; n++) enqueue(queue, tool(`call ${n}`));
  expect([enqueue(queue, tool('repeated')), enqueue(queue, tool('lost'))]).toEqual([true, false]);
});
