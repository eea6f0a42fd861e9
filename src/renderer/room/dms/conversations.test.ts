import { expect, test } from 'vitest';
import type { DmConversation } from '../../../common/dms';
import { peerOf, preview, sortConversations } from './conversations';

const conversation = (name: string, createdAt?: number, senderId = 'peer'): DmConversation => ({
  userId: name,
  name,
  email: `${name}@example.com`,
  avatarUrl: null,
  unread: 0,
  lastMessage: createdAt
    ? {
        id: name,
        orgId: 'o',
        senderId,
        recipientId: senderId === 'me' ? 'peer' : 'me',
        content: 'Hi\n\n  there ',
        createdAt,
      }
    : undefined,
});

test('the newest conversation comes first, those of one moment by name, silent ones last', () => {
  const list = [conversation('d'), conversation('b', 5), conversation('c', 9), conversation('a', 5)];
  expect(sortConversations(list).map(({ name }) => name)).toEqual(['c', 'a', 'b', 'd']);
});

test('a message belongs to the other one, whoever wrote it', () => {
  const [theirs, mine] = [conversation('a', 1), conversation('a', 1, 'me')];
  expect([theirs, mine].map(({ lastMessage }) => peerOf(lastMessage!, 'me'))).toEqual(['peer', 'peer']);
  expect([theirs, mine, conversation('a')].map((each) => preview(each, 'me'))).toEqual([
    'Hi there',
    'You: Hi there',
    '',
  ]);
});
