/** Where a transcript shows what agents ask its people to allow. */
import type { ChatMessage, ToolApprovalRequest } from '../../../common/chat';

export const requestsIn = (messages: readonly ChatMessage[]): ToolApprovalRequest[] =>
  messages.flatMap(({ approval }) => approval ?? []);

/** Each request stands once: where it was made, as the transcript told of it last. */
export function placeRequests(messages: ChatMessage[], requests = requestsIn(messages)): ChatMessage[] {
  const told = new Map(requests.map((request) => [request.id, request]));
  // Mostly each was told of once.
  if (told.size === requests.length) return messages;
  return messages.flatMap((message) => {
    if (!message.approval) return message;
    const approval = told.get(message.approval.id);
    told.delete(message.approval.id);
    if (!approval) return [];
    return approval === message.approval ? message : { ...message, approval };
  });
}

/** The requests of a chat that no message shows yet. */
export function unplacedRequests(
  pending: readonly ToolApprovalRequest[],
  messages: readonly ChatMessage[],
  agentId?: string | null,
): ToolApprovalRequest[] {
  if (pending.length === 0) return [];
  const placed = new Set(messages.map(({ approval }) => approval?.id));
  return pending.filter((request) => {
    const belongs = !agentId || !request.agentId || request.agentId === agentId;
    return belongs && !placed.has(request.id);
  });
}
