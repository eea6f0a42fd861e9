import { PencilLine, ReceiptText, ThumbsDown, ThumbsUp } from 'lucide-react';
import { memo, useReducer } from 'react';
import type { AskMessage, AskSource } from '../../../../common/ask';
import { SourceChip } from '../../../chat/ardix/sources';
import { SlackRow } from '../../../chat/message/slack-row';
import { Markdown } from '../../../content/markdown/markdown';
import { AgentMark } from '../../../kit/brand/agent-mark';
import { Button } from '../../../kit/button';
import { IconButton } from '../../../kit/icon-button';
import { Spinner } from '../../../kit/spinner';
import { UserAvatar } from '../../../kit/user-avatar';
import { cn } from '../../../lib/cn';
import { usePoll } from '../../../lib/on-view';
import { useStore } from '../../../lib/store';
import { timeAgo } from '../../../lib/time-ago';
import { useAuth } from '../../../state/auth';
import type { AskStore } from './ask-store';

const STAGE_LABEL = new Map([
  ['searching', 'Searching the team brain…'],
  ['reading', 'Reading sources…'],
  ['writing', 'Writing the answer…'],
  ['saving', 'Saving…'],
]);
const LIVE_SOURCES = 6;
const ACTION = { size: 'sm', variant: 'ghost', className: 'font-normal text-muted' } as const;

export const QuestionRow = memo(function QuestionRow({ rowKey, message }: { rowKey: string; message: AskMessage }) {
  const { user, avatarUrl } = useAuth();
  const name = user?.name ?? '';
  return (
    <div data-row={rowKey}>
      <SlackRow
        avatar={<UserAvatar name={name} seed={user?.id} avatarUrl={avatarUrl} size={36} />}
        name={name}
        ts={message.createdAt}
      >
        <p className="leading-[21px] wrap-anywhere whitespace-pre-wrap text-ink">{message.content}</p>
      </SlackRow>
    </div>
  );
});

interface AnswerProps {
  ask: AskStore;
  rowKey: string;
  /** Absent while it is being written. */
  message?: AskMessage;
  onCorrect: (message: AskMessage) => void;
  onExplain: (message: AskMessage) => void;
}

/**
 * The live answer, for whose pieces nothing else renders, and then the stored one. It is one component so that the
 * Markdown is parsed only once, and a selection in it stays.
 */
export const AnswerRow = memo(function AnswerRow({ rowKey, message, ...rest }: AnswerProps) {
  const live = useStore(rest.ask, (state) => (message ? null : state.live));
  const text = message?.content ?? live?.text ?? '';
  return (
    <article data-row={rowKey} aria-label={message ? 'Answer' : 'Answer being written'} aria-busy={!message}>
      <SlackRow name="Ardix" avatar={<AgentMark size={36} />} ts={message?.createdAt}>
        {live && <Chips sources={live.sources.slice(0, LIVE_SOURCES)} dimmed className="mt-1 mb-2" />}
        <Markdown byAgent content={text} />
        {live && (
          <Spinner className={cn(text && 'mt-2 text-sm')}>
            {STAGE_LABEL.get(live.stage) ?? (text ? 'Writing…' : 'Thinking…')}
          </Spinner>
        )}
        {message && <AnswerFoot message={message} {...rest} />}
      </SlackRow>
    </article>
  );
});

function AnswerFoot({ ask, message, onCorrect, onExplain }: Required<Omit<AnswerProps, 'rowKey'>>) {
  const { citations, sources, feedback, createdAt } = message;
  const cited = [...new Set(citations)].flatMap((n) => sources.find((source) => source.n === n) ?? []);
  return (
    <>
      <Chips sources={cited} className="mt-2" />
      <div className="mt-1 -ml-1.5 flex flex-wrap items-center gap-0.5">
        <IconButton
          icon={ThumbsUp}
          size="sm"
          label="Helpful"
          aria-pressed={feedback === 'up'}
          className="aria-pressed:bg-success-soft aria-pressed:text-success-text"
          onClick={() => ask.rate(message, 'up')}
        />
        <IconButton
          icon={ThumbsDown}
          size="sm"
          label="Not helpful"
          aria-pressed={feedback === 'down'}
          className="aria-pressed:bg-danger-soft aria-pressed:text-danger-text"
          onClick={() => ask.rate(message, 'down')}
        />
        <Button {...ACTION} icon={PencilLine} onClick={() => onCorrect(message)}>
          Correct this
        </Button>
        <Button {...ACTION} icon={ReceiptText} onClick={() => onExplain(message)}>
          Why this answer?
        </Button>
        <Age ts={createdAt} />
      </div>
    </>
  );
}

/** Keeps itself up to date, since its row doesn't render again. */
function Age({ ts }: { ts: number }) {
  const [age, update] = useReducer(() => timeAgo(ts), ts, timeAgo);
  usePoll(update, 30_000, ts, { later: true });
  return <span className="ml-1.5 text-xs text-faint tabular-nums">{age}</span>;
}

function Chips({ sources, dimmed, className }: { sources: AskSource[]; dimmed?: boolean; className: string }) {
  return (
    <div className={cn('flex flex-wrap gap-1.5 empty:hidden', className)}>
      {sources.map((source) => (
        <SourceChip key={source.n} source={source} dimmed={dimmed} />
      ))}
    </div>
  );
}
