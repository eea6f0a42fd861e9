// @vitest-environment jsdom
import { cleanup, render } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { ChatMessage } from '../../../common/chat';
import {
  newOnboardingDraft,
  type OnboardingDraft,
  readOnboardingDraft,
  writeOnboardingDraft,
} from '../../state/onboarding';
import { FirstTaskGuide } from './first-task-guide';

const { track, room } = vi.hoisted(() => ({
  track: vi.fn(),
  room: {
    roomId: 'r',
    userId: 'me',
    agents: [{ id: 'a', status: 'idle' }],
    statusByAgent: {},
    messages: [] as object[],
    openAgent: vi.fn(),
  },
}));
vi.mock('../../lib/analytics', () => ({ track }));
vi.mock('../context/room-context', () => ({ useRoomContext: () => room }));

const prompt: Partial<ChatMessage> = { agentId: 'a', role: 'user', senderUserId: 'me', content: 'Explain' };
const reply: Partial<ChatMessage> = { agentId: 'a', role: 'assistant', status: 'done', content: 'Here.' };

function open(messages: object[], draft: Partial<OnboardingDraft> = {}, status = 'idle') {
  const task = { roomId: 'r', agentId: 'a', prompt: 'Explain', launchState: 'sending' } as const;
  writeOnboardingDraft('me', { ...newOnboardingDraft(), ...task, ...draft });
  Object.assign(room, { messages, statusByAgent: { a: status } });
  return render(<FirstTaskGuide />);
}
afterEach(() => {
  cleanup();
  vi.clearAllMocks();
});

test.each<[string, Parameters<typeof open>, string, boolean]>([
  ['an edited prompt', [[{ ...prompt, content: 'Explain it' }, reply]], 'sending', false],
  ['somebody else’s prompt', [[{ ...prompt, senderUserId: 'other' }, reply]], 'sending', false],
  ['another room’s task', [[prompt, reply], { roomId: 'elsewhere' }], 'sending', false],
  ['an agent still at work', [[prompt, reply], {}, 'running'], 'sent', false],
  ['no reply of its own', [[reply, prompt, { ...reply, agentId: 'b' }, { ...reply, content: ' ' }]], 'sent', false],
  ['prompt and reply at once', [[prompt, reply]], 'sent', true],
])('%s', (_, given, launchState, isCompleted) => {
  open(...given);
  const draft = readOnboardingDraft('me');
  expect([draft.launchState, draft.completedAt !== undefined]).toEqual([launchState, isCompleted]);
});

test.each([false, true])('everything happens once; dismissed (%s), it selects no agent', (guideDismissed) => {
  const { rerender } = open([prompt, reply], { guideDismissed });
  const { completedAt } = readOnboardingDraft('me');
  for (let round = 0; round < 2; round++) {
    room.messages = [...room.messages, { ...prompt, content: 'And?' }, { ...reply }];
    room.agents = [{ id: 'a', status: 'idle' }];
    rerender(<FirstTaskGuide />);
  }
  expect(readOnboardingDraft('me').completedAt).toBe(completedAt);
  expect(room.openAgent.mock.calls).toEqual(guideDismissed ? [] : [['a']]);
  expect(track.mock.calls).toEqual([
    ['onboarding_first_result_viewed', { roomId: 'r', backend: 'cursor', runtime: 'cloud', secondsToResult: 0 }],
    ['onboarding_followup_sent', { roomId: 'r' }],
  ]);
});
