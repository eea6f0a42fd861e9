import { expect, test } from 'vitest';
import type { ToolApprovalRequest } from '../../../common/chat';
import type { ReviewPing } from '../../../common/rooms';
import { agent } from '../../testing/room-server';
import { type AttentionSources, agentsOf, computeRoomAttention } from './room-attention';

const quiet: AttentionSources = {
  agents: [],
  pendingApprovals: [],
  openPings: [],
  agentError: '',
  errorByAgent: { a: '' },
  pendingDrive: false,
  statusByAgent: { a: 'idle' },
  statusDetailByAgent: {},
  isLive: true,
  unreadCount: 0,
};

test('a room says the one thing that matters most', () => {
  // Each line adds something that weighs more than all before it.
  const more: [Partial<AttentionSources>, ReturnType<typeof computeRoomAttention>][] = [
    [{}, null],
    [{ unreadCount: 1 }, { kind: 'unread', label: 'New message', count: 1 }],
    [{ unreadCount: 5 }, { kind: 'unread', label: 'New messages', count: 5 }],
    [{ agents: [agent('b', { status: 'running' })] }, { kind: 'running', label: 'Running' }],
    [{ pendingDrive: true }, { kind: 'drive', label: 'Drive request' }],
    [{ errorByAgent: { a: '', b: 'The machine is gone.' } }, { kind: 'error', label: 'Error' }],
    [{ openPings: Array(3).fill({} as ReviewPing) }, { kind: 'ping', label: 'Review pings', count: 3 }],
    [{ agents: [agent('a', { asks: 'plan' })] }, { kind: 'plan', label: 'Plan', count: 1 }],
    [
      { agents: [agent('a', { asks: 'plan' }), agent('c', { asks: true })] },
      { kind: 'question', label: 'Question', count: 1 },
    ],
    [{ pendingApprovals: [{} as ToolApprovalRequest] }, { kind: 'approval', label: 'Approval', count: 1 }],
  ];
  let room = quiet;
  for (const [change, attention] of more) {
    room = { ...room, ...change };
    expect(computeRoomAttention(room)).toEqual(attention);
  }
});

test('of several agents that ask, whoever has waited longest comes first', () => {
  const agents = [agent('a', { asks: true, askedAt: 3 }), agent('b', { asks: true, askedAt: 2 }), agent('c')];
  const room = { ...quiet, agents, pendingApprovals: [], pendingRequests: [] };
  expect(agentsOf({ kind: 'question', label: 'Questions' }, room).map(({ id }) => id)).toEqual(['b', 'a']);
});
