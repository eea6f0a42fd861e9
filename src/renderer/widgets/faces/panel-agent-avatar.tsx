import type { RoomAgent } from '../../../common/rooms';
import { ModelProviderLogo, resolveAgentBackendProvider } from '../logos/model-provider-logo';
import { AgentFace } from './agent-face';
import { normalizeAgentFace } from './agent-face-config';

interface Props {
  agent: Pick<RoomAgent, 'face' | 'label' | 'backend'>;
  size?: number;
  working?: boolean;
  /** Whether the mark of its tool sits on the corner. */
  showBadge?: boolean;
}

/** An agent as the room's lists and headers show it. */
export function PanelAgentAvatar({ agent, size = 28, working = false, showBadge = true }: Props) {
  const badge = Math.max(12, size * 0.45);
  return (
    <span className="relative inline-flex shrink-0" style={{ width: size, height: size }}>
      <AgentFace face={normalizeAgentFace(agent.face, agent.label)} size={size} working={working} />
      {showBadge && (
        <span
          className="absolute -right-1 -bottom-1 flex items-center justify-center rounded-xs bg-raised text-ink ring-2 ring-page"
          style={{ width: badge, height: badge }}
        >
          <ModelProviderLogo
            provider={resolveAgentBackendProvider(agent.backend)}
            size={Math.max(8, Math.round(size * 0.28))}
          />
        </span>
      )}
    </span>
  );
}
