import { MessageSquareReply } from 'lucide-react';
import { useState } from 'react';
import { AgentMark } from '../../kit/brand/agent-mark';
import { UserAvatar } from '../../kit/user-avatar';
import { cn } from '../../lib/cn';
import { counted } from '../../lib/counted';
import { usePoll } from '../../lib/on-view';
import { AgentAvatar } from './agent-marks';
import { formatRelative } from './feed-time';
import { ACTION_BTN } from './post-action';
import { useSpace } from './space-context';
import { isArdixPost, type SpaceEntry, summarizeThread } from './space-entry';

interface Props {
  rootKey: string;
  replies?: SpaceEntry[];
}

export const countReplies = (count: number): string => counted(count, 'reply', 'replies');

const LINK =
  'mt-1 -ml-1.5 flex h-7 max-w-full items-center gap-1.5 rounded-md px-1.5 text-sm whitespace-nowrap select-none transition-colors duration-(--time-hover) hover:bg-control';

/** Posts are rendered once, so the time keeps itself current. */
function Ago({ ts }: { ts: number }) {
  const [, setNow] = useState(0);
  usePoll(() => setNow(Date.now()), 60_000, undefined, { later: true });
  return formatRelative(ts);
}

export function ReplyButton({ rootKey }: Props) {
  const { openThread } = useSpace();
  return (
    <button
      type="button"
      title="Reply in thread"
      aria-label="Reply in thread"
      onClick={() => openThread(rootKey)}
      className={ACTION_BTN}
    >
      <MessageSquareReply size={14} />
    </button>
  );
}

/** The thread under an agent's post. */
export function ThreadSummaryRow({ rootKey, replies }: Props) {
  const { openThread, agentById, avatarFor } = useSpace();
  const summary = summarizeThread(replies);
  if (!summary) return null;
  const face = (replier: SpaceEntry) => {
    if (replier.kind === 'human')
      return (
        <UserAvatar {...avatarFor(replier.senderUserId, replier.senderName)} seed={replier.senderUserId} size={20} />
      );
    return isArdixPost(replier) ? (
      <AgentMark size={20} />
    ) : (
      <AgentAvatar agent={agentById.get(replier.agentId)} size={20} />
    );
  };
  return (
    <button type="button" onClick={() => openThread(rootKey)} className={LINK}>
      <span aria-hidden className="flex -space-x-1.5">
        {summary.repliers.slice(0, 3).map((replier) => (
          <span key={replier.key} className="flex">
            {face(replier)}
          </span>
        ))}
      </span>
      <span className="font-medium text-accent-text">{countReplies(summary.count)}</span>
      <span className="truncate text-muted">
        Last reply <Ago ts={summary.lastTs} />
      </span>
    </button>
  );
}

/** The thread under a person's post. */
export function ThreadLink({ rootKey, replies }: Props) {
  const { openThread } = useSpace();
  const summary = summarizeThread(replies);
  if (!summary) return null;
  return (
    <button type="button" onClick={() => openThread(rootKey)} className={cn(LINK, 'text-accent-text')}>
      <MessageSquareReply size={14} />
      <span className="font-medium">{countReplies(summary.count)}</span>
      <span className="text-muted">
        · <Ago ts={summary.lastTs} />
      </span>
    </button>
  );
}
