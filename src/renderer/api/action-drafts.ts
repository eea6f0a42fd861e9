import type { agentToolEndpoints } from '../../common/api/agent-tools';
import type { ActionDraft } from '../../common/chat';
import { client } from './client';

const call = client<typeof agentToolEndpoints>();

export async function sendActionDraft(roomId: string, draftId: string, args: ActionDraft['args'], attempts = 0) {
  const request = { params: { id: roomId, draftId }, body: { args, attempts }, fallback: 'Failed to send' };
  return (await call('POST /rooms/:id/action-drafts/:draftId/send', request)).draft;
}

export async function discardActionDraft(roomId: string, draftId: string) {
  const request = { params: { id: roomId, draftId }, fallback: 'Failed to discard' };
  return (await call('POST /rooms/:id/action-drafts/:draftId/discard', request)).draft;
}
