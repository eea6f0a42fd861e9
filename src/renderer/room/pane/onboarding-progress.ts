import type { ChatMessage } from '../../../common/chat';
import type { OnboardingDraft } from '../../state/onboarding';

export interface OnboardingProgress {
  /** The task's prompt, as the person sent it. */
  accepted?: ChatMessage;
  /** The newest finished reply to it, once the agent has stopped. */
  result?: ChatMessage;
  hasFollowup: boolean;
}

/** How far a person's first task has come, by the room's transcript. */
export function onboardingProgress(
  draft: Pick<OnboardingDraft, 'agentId' | 'prompt'> | null,
  messages: readonly ChatMessage[],
  userId: string | undefined,
  running: boolean,
): OnboardingProgress {
  if (!draft?.agentId || !userId) return { hasFollowup: false };
  const ofTask = messages.filter(({ agentId }) => agentId === draft.agentId);
  const isOwn = ({ role, senderUserId }: ChatMessage) => role === 'user' && senderUserId === userId;
  const isReply = ({ role, status, content }: ChatMessage) =>
    role === 'assistant' && status === 'done' && content.trim();
  const index = ofTask.findIndex((message) => isOwn(message) && message.content === draft.prompt);
  if (index < 0) return { hasFollowup: false };
  const later = ofTask.slice(index + 1);
  return {
    accepted: ofTask[index],
    result: running ? undefined : later.findLast(isReply),
    hasFollowup: later.some(isOwn),
  };
}
