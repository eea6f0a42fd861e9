import { useEffect, useRef } from 'react';
import { track } from '../../lib/analytics';
import { type OnboardingDraft, useOnboardingDraft, writeOnboardingDraft } from '../../state/onboarding';
import { useRoomContext } from '../context/room-context';
import { resolveAgentRunStatus } from '../live/agent-status';
import { onboardingProgress } from './onboarding-progress';

/** Records in the onboarding draft how far the first task has come. Only the task's own room follows its transcript. */
export function FirstTaskGuide() {
  const { roomId, userId } = useRoomContext();
  const draft = useOnboardingDraft(userId);
  return userId && draft?.roomId === roomId ? <TaskProgress draft={draft} userId={userId} /> : null;
}

function TaskProgress({ draft, userId }: { draft: OnboardingDraft; userId: string }) {
  const room = useRoomContext();
  const agent = room.agents.find(({ id }) => id === draft.agentId);
  const running = resolveAgentRunStatus(agent, room.statusByAgent) === 'running';
  const { accepted, result, hasFollowup } = onboardingProgress(draft, room.messages, userId, running);

  const wasSelected = useRef(false);
  const { openAgent } = room;
  useEffect(() => {
    if (!agent || wasSelected.current || draft.guideDismissed) return;
    wasSelected.current = true;
    openAgent(agent.id);
  }, [agent, draft.guideDismissed, openAgent]);

  // Both marks in one write: of two copies of the same draft, the second would undo the first.
  useEffect(() => {
    const isCompleted = result && draft.completedAt === undefined;
    if (!accepted || (draft.launchState === 'sent' && !isCompleted)) return;
    const now = Date.now();
    writeOnboardingDraft(userId, { ...draft, launchState: 'sent', ...(isCompleted && { completedAt: now }) });
    if (!isCompleted) return;
    const { roomId, backend, runtime, startedAt = now } = draft;
    const secondsToResult = Math.round((now - startedAt) / 1000);
    track('onboarding_first_result_viewed', { roomId, backend, runtime, secondsToResult });
  }, [draft, userId, accepted, result]);

  const wasReported = useRef(false);
  useEffect(() => {
    if (!result || !hasFollowup || wasReported.current) return;
    wasReported.current = true;
    track('onboarding_followup_sent', { roomId: draft.roomId });
  }, [result, hasFollowup, draft.roomId]);

  return null;
}
