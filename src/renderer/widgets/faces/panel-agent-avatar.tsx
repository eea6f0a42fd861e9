import type { RoomAgent } from '../../../common/rooms';
import { ModelProviderLogo, resolveAgentBackendProvider } from '../logos/model-provider-logo';
import { AgentFace } from './agent-face';
import { normalizeAgentFace } from './agent-face-config';

interface Props {
  agent: Pick<RoomAgent, 'face' | 'label' | 'backend'>;
  size?: number;
  working?: boolean;
  /** Whether the mark of its tool stands beside it. */
  showBadge?: boolean;
}

/** An agent as the room's lists and headers show it. */
export function PanelAgentAvatar({ agent, size = 28, working = false, showBadge = true }: Props) {
  return (
    <span className="inline-flex shrink-0 items-center gap-1.5 text-ink">
      <AgentFace face={normalizeAgentFace(agent.face, agent.label)} size={size} working={working} />
      {showBadge && (
        <ModelProviderLogo provider={resolveAgentBackendProvider(agent.backend)} size={Math.round(size * 0.6)} />
      )}
    </span>
  );
}
