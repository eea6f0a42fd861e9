import type { IntegrationJob } from '../../../common/rooms';

/** How far an agent's work is on its way into the room's integration branch. */
export type IntegrateButtonState = 'idle' | 'merging' | 'queued';

export function integrateButtonState(agentId: string, job?: IntegrationJob | null): IntegrateButtonState {
  if (!job || job.status === 'idle') return 'idle';
  if (job.sourceAgentId === agentId) return 'merging';
  return job.queue.some(({ sourceAgentId }) => sourceAgentId === agentId) ? 'queued' : 'idle';
}
