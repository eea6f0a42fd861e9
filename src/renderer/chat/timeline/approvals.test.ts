import { expect, test } from 'vitest';
import type { ChatMessage, ToolApprovalRequest } from '../../../common/chat';
import { placeRequests, unplacedRequests } from './approvals';

const request = (id: string, more: Partial<ToolApprovalRequest> = {}): ToolApprovalRequest => ({
  id,
  agentId: 'a',
  toolName: 'Bash',
  detail: '',
  path: '',
  status: 'pending',
  ...more,
});
const message = (id: string, approval?: ToolApprovalRequest): ChatMessage => ({
  id,
  roomId: 'r',
  ts: 0,
  role: 'system',
  content: '',
  approval,
});

test('a request stands once, where it was made, with its latest answer', () => {
  const list = [message('1', request('x')), message('2'), message('3', request('x', { status: 'denied' }))];
  expect(placeRequests(list)).toEqual([message('1', request('x', { status: 'denied' })), message('2')]);
  expect(placeRequests([list[1]!])[0]).toBe(list[1]);
});

test('what no message shows yet follows at the end, in the chat of its agent', () => {
  const pending = [request('x'), request('y'), request('z', { agentId: 'b' })];
  const ids = (agentId?: string) =>
    unplacedRequests(pending, [message('1', request('x'))], agentId).map(({ id }) => id);
  expect([ids('a'), ids('b'), ids()]).toEqual([['y'], ['z'], ['y', 'z']]);
});
