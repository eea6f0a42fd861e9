import type { ReactNode } from 'react';
import { cn } from '../../lib/cn';
import { formatter } from '../../lib/format-date';

/** Messages of one person within this time stand under one header. */
export const GROUP_WINDOW_MS = 5 * 60_000;

/** Lines content up with the text of a `SlackRow`. */
export const SLACK_INDENT = 'pl-11 sm:pl-12';

export const formatTime = formatter({ hour: '2-digit', minute: '2-digit' });

interface Props {
  avatar: ReactNode;
  name: ReactNode;
  /** Stands after the name. */
  meta?: ReactNode;
  ts?: number;
  /** Goes on under the header of the row before. */
  continued?: boolean;
  children: ReactNode;
}

/** One row of a conversation: who, when, and what. It brings the space above it along. */
export function SlackRow({ avatar, name, meta, ts, continued = false, children }: Props) {
  return (
    <div className={cn('flex gap-3', continued ? 'pt-2' : 'pt-5')}>
      {/* As high as a long message, it would be what the browser keeps in place while rows above the view are drawn. */}
      <div className="w-8 shrink-0 self-start sm:w-9">{!continued && avatar}</div>
      <div className="min-w-0 flex-1">
        {!continued && (
          <div className="mb-0.5 flex items-baseline gap-2">
            <span className="truncate font-semibold text-ink">{name}</span>
            {meta}
            {ts !== undefined && (
              <time dateTime={new Date(ts).toISOString()} className="shrink-0 text-xs text-faint tabular-nums">
                {formatTime(ts)}
              </time>
            )}
          </div>
        )}
        {children}
      </div>
    </div>
  );
}
