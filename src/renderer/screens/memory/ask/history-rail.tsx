import { Plus, Trash2 } from 'lucide-react';
import type { AskThread } from '../../../../common/ask';
import { Button } from '../../../kit/button';
import { IconButton } from '../../../kit/icon-button';
import { LongList } from '../../../kit/long-list';
import { Sheet } from '../../../kit/sheet';
import { useConfirm } from '../../../kit/use-confirm';
import { cn } from '../../../lib/cn';
import { counted } from '../../../lib/counted';
import { useStore } from '../../../lib/store';
import { timeAgo } from '../../../lib/time-ago';
import type { AskStore } from './ask-store';

const ROW_HEIGHT = 54;

/** The person's conversations, newest first. */
export function HistoryRail({ ask, open, onClose }: { ask: AskStore; open: boolean; onClose: () => void }) {
  const threads = useStore(ask, (state) => state.threads);
  const openId = useStore(ask, ({ threadId }) => threadId);
  const confirm = useConfirm();
  const select = (threadId: string | null) => {
    ask.selectThread(threadId);
    onClose();
  };
  const remove = async (threadId: string) => {
    const question = { title: 'Delete this conversation?', text: 'Its answers disappear for you.' };
    if (await confirm.ask({ ...question, action: 'Delete', danger: true })) await ask.removeThread(threadId);
  };
  return (
    <Sheet
      open={open}
      onClose={onClose}
      className="w-[min(340px,calc(100vw-32px))]"
      title="Conversation history"
      toolbar={
        <Button icon={Plus} className="w-full" onClick={() => select(null)}>
          New ask
        </Button>
      }
      footer={
        <p className="w-full text-sm text-muted">
          Conversations are private to you, but admins can read your questions, not the answers. Answers only cite
          sources you can already read.
        </p>
      }
    >
      {threads.length === 0 ? (
        <p className="text-muted">Your questions appear here. Ask something to start a thread.</p>
      ) : (
        <LongList
          className="-mx-2 h-full"
          count={threads.length}
          rowHeight={() => ROW_HEIGHT}
          rowKey={(index) => threads[index]!.id}
        >
          {(index) => {
            const thread = threads[index]!;
            return <ThreadRow thread={thread} isOpen={thread.id === openId} onSelect={select} onRemove={remove} />;
          }}
        </LongList>
      )}
    </Sheet>
  );
}

interface RowProps {
  thread: AskThread;
  isOpen: boolean;
  onSelect: (threadId: string) => void;
  onRemove: (threadId: string) => void;
}

function ThreadRow({ thread: { id, title, messageCount, updatedAt }, isOpen, onSelect, onRemove }: RowProps) {
  return (
    <div className={cn('group flex h-13 items-center rounded-md pr-1', isOpen ? 'bg-control' : 'hover:bg-control/50')}>
      <button
        type="button"
        title={title}
        aria-current={isOpen || undefined}
        className="h-full min-w-0 flex-1 rounded-md px-2 text-left -outline-offset-2"
        onClick={() => onSelect(id)}
      >
        <span dir="auto" className={cn('block truncate text-ink', isOpen && 'font-medium')}>
          {title}
        </span>
        <span className="block text-xs text-muted tabular-nums">
          {counted(Math.ceil(messageCount / 2), 'question')} · {timeAgo(updatedAt)}
        </span>
      </button>
      <IconButton
        icon={Trash2}
        size="sm"
        label="Delete conversation"
        danger
        className="group-focus-within:opacity-100 group-hover:opacity-100 lg:opacity-0"
        onClick={() => onRemove(id)}
      />
    </div>
  );
}
