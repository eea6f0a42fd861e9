import type { dmEndpoints } from '../../common/api/dms';
import { client } from './client';

const call = client<typeof dmEndpoints>();

export const fetchDmConversations = async (orgId: string) =>
  (await call('GET /dms', { query: { orgId }, fallback: 'Failed to load direct messages' })).conversations;

/** The newest messages, or those before a time. */
export const fetchDmMessages = (orgId: string, peerId: string, before?: number) =>
  call('GET /dms/:peerId/messages', {
    params: { peerId },
    query: { orgId, before },
    fallback: 'Failed to load messages',
  });

export const sendDm = (orgId: string, peerId: string, content: string, id?: string) =>
  call('POST /dms/:peerId/messages', {
    params: { peerId },
    body: { orgId, content, id },
    fallback: 'Failed to send',
  }).then(({ message }) => message);

export const markDmRead = (orgId: string, peerId: string) =>
  call('POST /dms/:peerId/read', { params: { peerId }, body: { orgId }, fallback: 'Failed to mark read' });
