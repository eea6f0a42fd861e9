import { cn } from '../../lib/cn';

/** The face of Ardix, who answers from the team's memory. */
export function AgentMark({ size = 18, className }: { size?: number; className?: string }) {
  return (
    <img
      src="/images/agent.png"
      alt="Ardix"
      width={size}
      height={size}
      loading="lazy"
      draggable={false}
      className={cn('shrink-0 rounded-full object-cover', className)}
      style={{ width: size, height: size }}
    />
  );
}
