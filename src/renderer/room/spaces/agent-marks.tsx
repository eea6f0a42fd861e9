import type { RoomAgent } from '../../../common/rooms';
import { CHIP_BUTTON } from '../../chat/fold-chip';
import { cn } from '../../lib/cn';
import { ModelProviderLogo, resolveAgentBackendProvider } from '../../widgets/logos/model-provider-logo';

/** An agent that has left the room is absent. */
type Seated = RoomAgent | undefined;

export const AgentLogo = ({ agent, size }: { agent: Seated; size: number }) => (
  <ModelProviderLogo provider={agent && resolveAgentBackendProvider(agent.backend)} size={size} />
);

interface AvatarProps {
  agent: Seated;
  size?: number;
  onClick?: () => void;
  className?: string;
}

export function AgentAvatar({ agent, size = 36, onClick, className }: AvatarProps) {
  const tile = {
    className: cn(
      'inline-flex shrink-0 items-center justify-center border border-line bg-surface text-ink',
      size < 28 ? 'rounded-sm' : 'rounded-lg',
      className,
    ),
    style: { width: size, height: size },
    children: <AgentLogo agent={agent} size={Math.round(size * 0.52)} />,
  };
  if (!onClick) return <span {...tile} />;
  return <button type="button" title={agent && `Open ${agent.label}`} onClick={onClick} {...tile} />;
}

export function AgentChip({ agent, onClick }: { agent: Seated; onClick: () => void }) {
  const label = agent?.label ?? 'agent';
  return (
    <button type="button" title={`Open ${label}`} onClick={onClick} className={CHIP_BUTTON}>
      <AgentLogo agent={agent} size={12} />
      <span className="truncate">{label}</span>
    </button>
  );
}
