import { expect, test } from 'vitest';
import type { ChatMessage, SpaceMeta } from '../../../common/chat';
import { isForAgent } from './for-agent';

test.each<[string, boolean, SpaceMeta?]>([
  ['/remember We pay on Mondays', false],
  ['/status', false],
  ['@Ardix, who pays?', false],
  ['@Sage go on', false, { origin: 'agent' }],
  ['go on', true, { origin: 'agent', handoff: { agentId: 'b', messageId: 'm' } }],
  ['/remember it', true, { origin: 'space' }],
  ['/status/page.html, please', true],
  ['/clear', true],
  ['/review', true],
])('whether an agent gets “%s”: %s', (content, expected, space) => {
  const message = { id: 'm', roomId: 'r', ts: 1, agentId: 'a', role: 'user', senderUserId: 'u', content, space };
  expect(isForAgent(message as ChatMessage)).toBe(expected);
});
