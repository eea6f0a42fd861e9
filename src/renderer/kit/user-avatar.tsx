import { cn } from '../lib/cn';
import { FaceAvatar } from './face-avatar';
import { Picture } from './picture';

interface Props {
  name: string;
  /** The person's id, so that they have one face on every screen. Only where it isn't known does the name serve. */
  seed: string | undefined;
  avatarUrl?: string | null;
  size?: number;
  className?: string;
  /** Shows a presence dot when given. */
  online?: boolean;
  /** The ring round the dot, in the colour of the ground that the avatar stands on. */
  ringClassName?: string;
}

export function UserAvatar({
  name,
  seed,
  avatarUrl,
  size = 28,
  className,
  online,
  ringClassName = 'ring-page',
}: Props) {
  const dot = Math.max(7, Math.round(0.28 * size));
  const presence = online ? 'Online' : 'Offline';
  return (
    <span className={cn('relative inline-flex shrink-0 rounded-full', className)} style={{ width: size, height: size }}>
      <Picture
        src={avatarUrl}
        className="size-full rounded-full"
        fallback={
          <span title={name} className="inline-flex size-full">
            <FaceAvatar seed={seed || name} size={size} />
          </span>
        }
      />
      {online !== undefined && (
        <span
          role="img"
          aria-label={presence}
          title={presence}
          className={cn(
            'absolute right-0 bottom-0 rounded-full ring-2',
            online ? 'bg-success' : 'bg-line-strong',
            ringClassName,
          )}
          style={{ width: dot, height: dot }}
        />
      )}
    </span>
  );
}
