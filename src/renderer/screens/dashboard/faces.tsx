import { UserAvatar } from '../../kit/user-avatar';
import { cn } from '../../lib/cn';
import { ModelProviderLogo, resolveAgentBackendProvider } from '../../widgets/logos/model-provider-logo';

interface FaceProps {
  person: { name: string; userId?: string; avatarUrl?: string | null };
  size: number;
  className?: string;
}

/** A person's face; for a seat that has none, the first letter of its name. */
export function SeatFace({ person: { name, userId, avatarUrl }, size, className }: FaceProps) {
  if (userId) return <UserAvatar name={name} seed={userId} avatarUrl={avatarUrl} size={size} className={className} />;
  return (
    <span
      aria-hidden
      className={cn(
        'inline-flex shrink-0 items-center justify-center rounded-full bg-control-strong font-medium text-secondary',
        className,
      )}
      style={{ width: size, height: size, fontSize: Math.max(10, 0.4 * size) }}
    >
      {[...name.trim()][0]?.toUpperCase()}
    </span>
  );
}

/** The logo of an agent's tool in a small frame. */
export function BackendMark({ backend, size, className }: { backend: string; size: number; className?: string }) {
  return (
    <span
      className={cn(
        'inline-flex size-6 shrink-0 items-center justify-center rounded-md border border-line bg-surface text-ink',
        className,
      )}
    >
      <ModelProviderLogo provider={resolveAgentBackendProvider(backend)} size={size} />
    </span>
  );
}
