import { Lock, X } from 'lucide-react';
import { memo, type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import type { DmConversation } from '../../../common/dms';
import type { DirectMessage } from '../../../common/room-events';
import { desktop } from '../../api/platform';
import { RowScroller, type RowScrollerHandle } from '../../chat/list/row-scroller';
import { textHeight } from '../../chat/list/row-text';
import { Markdown } from '../../content/markdown/markdown';
import { plainText } from '../../content/markdown/plain-words';
import { Badge } from '../../kit/badge';
import { Button } from '../../kit/button';
import { ROOM_CHAT_COLUMN_CLASS } from '../../kit/chat-column';
import { LoadError } from '../../kit/load-error';
import { Spinner } from '../../kit/spinner';
import { UserAvatar } from '../../kit/user-avatar';
import { cn } from '../../lib/cn';
import { moveCaretToEnd } from '../../lib/replace-as-typed';
import { holdSent } from '../../state/drafts';
import { DraftNote } from '../../widgets/drafts/draft-note';
import { SHOWN_AFTER_MS } from '../context/deliveries';
import {
  changeDraft,
  clearDraft,
  type Draft,
  draftKey,
  prependDraft,
  useRoomDraft,
  whatIsBack,
} from '../context/drafts';
import { ErrorNote } from '../context/refusal-note';
import { noteOnTheWay, type ReturnNote } from '../context/refusals';
import { useRoomContext } from '../context/room-context';
import { HINTED_CLASS, LongHint } from '../prompt/long-hint';
import { trimPrompt } from '../prompt/prompt-text';
import { SendButton } from '../prompt/send-button';
import { STICK_DISTANCE } from '../spaces/post-list';
import { AUTHOR_CLASS, DayDivider, PostShell, ROW_CLASS } from '../spaces/post-shell';
import { markdownOfTyped } from '../spaces/post-text';
import { useSpace } from '../spaces/space-context';
import { type DmInbox, useTeamNav } from '../spaces/team-nav';
import { buildRows, type DmRow, startsAnew } from './conversations';

interface ViewProps {
  /** Leads to the side panel. */
  panelButton?: ReactNode;
}

/** The open conversation, in the place of the room's chat. */
export function RoomDmView(props: ViewProps) {
  const dm = useTeamNav()?.dm;
  return dm?.openConversation && <DmPane key={dm.openPeerId} peer={dm.openConversation} dm={dm} {...props} />;
}

const rowHeight = (row: DmRow) => (row.message ? (row.head ? 40 : 4) + textHeight(row.message.content) : 36);
const rowText = ({ message }: DmRow) => plainText(message?.content ?? '');

function DmPane({ peer, dm, panelButton }: ViewProps & { peer: DmConversation; dm: DmInbox }) {
  const { userId = '', userName } = useRoomContext('userId', 'userName');
  const { dmOrgId } = useTeamNav()!;
  const me = useSpace().avatarFor(userId, userName);
  const rows = useMemo(() => buildRows(dm.messages), [dm.messages]);
  const scroller = useRef<RowScrollerHandle>(null);
  const [sending, setSending] = useState<readonly string[]>([]);
  const renderRow = (row: DmRow) => {
    if (!row.message) {
      return (
        <div key={row.key} data-row={row.key}>
          <DayDivider label={row.label} />
        </div>
      );
    }
    const { name, avatarUrl } = row.message.senderId === peer.userId ? peer : me;
    return <MessageRow key={row.key} message={row.message} head={row.head} name={name} avatarUrl={avatarUrl} />;
  };
  return (
    <section aria-label={`Direct messages with ${peer.name}`} className="flex min-h-0 flex-1 flex-col">
      <header className="flex h-11 shrink-0 items-center gap-2.5 border-b border-line pr-2 pl-4">
        {panelButton}
        <UserAvatar name={peer.name} seed={peer.userId} avatarUrl={peer.avatarUrl} size={26} />
        <div className="min-w-0">
          <h1 className="truncate leading-4.5 font-semibold text-ink">{peer.name}</h1>
          {peer.email !== peer.name && <p className="truncate text-2xs leading-3.5 text-muted">{peer.email}</p>}
        </div>
        <Badge icon={Lock}>Direct message</Badge>
        <Button size="sm" variant="ghost" icon={X} title="Back to the team" className="ml-auto" onClick={dm.close}>
          Close
        </Button>
      </header>
      <RowScroller
        ref={scroller}
        rows={rows}
        heightOf={rowHeight}
        textOf={rowText}
        renderRow={renderRow}
        nearEnd={STICK_DISTANCE}
        fromBottom
        onLoadOlder={dm.hasMore && !dm.loadingOlder ? dm.loadOlder : undefined}
        isLoadingOlder={dm.hasMore && dm.loadingOlder}
        renderHead={(loadOlder) => <Beginning peer={peer} dm={dm} onLoadOlder={loadOlder} />}
      >
        <SendingMessages texts={sending} before={dm.messages.at(-1)} name={me.name} avatarUrl={me.avatarUrl} />
      </RowScroller>
      <DmComposer
        // The conversation is the same in every room of the workspace.
        draft={draftKey(userId, dmOrgId ?? '', `dm:${peer.userId}`)}
        peerName={peer.name}
        error={dm.error}
        mine={dm.loadingMessages ? null : dm.messages.filter(({ senderId }) => senderId === userId)}
        isSending={sending.length > 0}
        onSending={setSending}
        onSend={(text) => {
          scroller.current?.toEnd();
          return dm.send(text);
        }}
      />
    </section>
  );
}

/** What stands above the messages, or in their place. */
function Beginning({ peer, dm, onLoadOlder }: { peer: DmConversation; dm: DmInbox; onLoadOlder: () => void }) {
  if (dm.hasMore) {
    return (
      <Button size="sm" variant="ghost" busy={dm.loadingOlder} className="mt-3 self-center" onClick={onLoadOlder}>
        Load earlier messages
      </Button>
    );
  }
  if (dm.messages.length > 0) return null;
  if (dm.loadError) {
    return (
      <div className="mt-auto">
        <LoadError message={dm.loadError} onRetry={dm.reloadMessages} />
      </div>
    );
  }
  if (dm.loadingMessages) return <Spinner className="m-auto">Loading conversation…</Spinner>;
  return (
    <div className="mt-auto animate-rise pt-6">
      <UserAvatar name={peer.name} seed={peer.userId} avatarUrl={peer.avatarUrl} size={56} />
      <h2 className="mt-2 text-lg font-medium wrap-anywhere text-ink">{peer.name}</h2>
      <p className="mt-1 text-muted">
        This is the start of your direct messages with {peer.name.split(' ')[0]}. Only the two of you can see them.
      </p>
    </div>
  );
}

interface RowProps {
  message: DirectMessage;
  head: boolean;
  name: string;
  avatarUrl?: string | null;
}

const MessageRow = memo(function MessageRow({
  message: { id, senderId, createdAt, content },
  head,
  name,
  avatarUrl,
}: RowProps) {
  return (
    <div data-row={id} className={ROW_CLASS}>
      <PostShell
        postKey={id}
        ts={createdAt}
        continued={!head}
        avatar={<UserAvatar name={name} seed={senderId} avatarUrl={avatarUrl} size={32} />}
        header={<span className={AUTHOR_CLASS}>{name}</span>}
      >
        <Markdown content={markdownOfTyped(content)} />
      </PostShell>
    </div>
  );
});

/** What the server takes its time with. */
function SendingMessages({
  texts,
  before,
  ...me
}: Pick<RowProps, 'name' | 'avatarUrl'> & { texts: readonly string[]; before?: DirectMessage }) {
  const { userId = '' } = useRoomContext('userId');
  const [late, setLate] = useState<{ texts: readonly string[]; at: number }>({ texts: [], at: 0 });
  useEffect(() => {
    if (texts.length === 0) return;
    const timer = setTimeout(() => setLate({ texts, at: Date.now() }), SHOWN_AFTER_MS);
    return () => clearTimeout(timer);
  }, [texts]);
  return texts.map((content, index) => {
    if (!late.texts.includes(content)) return null;
    const message = {
      id: `sending-${index}`,
      orgId: '',
      senderId: userId,
      recipientId: '',
      content,
      createdAt: late.at,
    };
    return (
      <div key={message.id} title="On its way" className="dimmed">
        <MessageRow message={message} head={index === 0 && startsAnew(message, before)} {...me} />
      </div>
    );
  });
}

interface ComposerProps {
  /** Each conversation has its own, which outlasts a look at something else. */
  draft: string;
  peerName: string;
  error: string;
  /** What the person has said there; null until that is known. */
  mine: readonly DirectMessage[] | null;
  isSending: boolean;
  /** Gets what is on its way. */
  onSending: (texts: readonly string[]) => void;
  onSend: DmInbox['send'];
}

const CONNECTION_LOST =
  'The connection was lost while this was on its way. Look whether it has arrived before you send it again.';

const HELD_BACK = 'This waited for the message before it, and wasn’t sent.';

/** What is left of a text that is back once its first message stands in the conversation after all; null before. */
function withoutArrived({ text, notes }: Draft, mine: readonly DirectMessage[]): Partial<Draft> | null {
  for (const note of notes) {
    const { after, text: own = text } = note;
    if (after === undefined || (text !== own && !text.startsWith(`${own}\n\n`))) continue;
    const arrived = mine.find(({ createdAt, content }) => createdAt > after && content === own);
    if (!arrived) continue;
    // The same words may wait a second time, and this message isn't those.
    const others = notes.flatMap((other) => {
      if (other === note) return [];
      return other.after === undefined ? other : { ...other, after: Math.max(other.after, arrived.createdAt) };
    });
    return { text: text.slice(own.length + 2), notes: others };
  }
  return null;
}

/** A text that is too long isn't cut here: the server refuses it with a sentence, and it stays. */
function DmComposer({ draft, peerName, error, mine, isSending, onSending, onSend }: ComposerProps) {
  const written = useRoomDraft(draft);
  const {
    text,
    notes: [note],
  } = written.value;
  const rest = mine && withoutArrived(written.value, mine);
  useEffect(() => {
    if (rest) changeDraft(draft, (now) => withoutArrived(now, mine) ?? {});
  }, [rest, draft, mine]);
  /** They go out one after the other, so that they arrive in their order. */
  const waiting = useRef<{ text: string; note: ReturnNote; release: () => void }[]>([]);
  /** The text that the server refused is gone. */
  const [isGivenUp, setGivenUp] = useState(false);
  if (!text && !isGivenUp) setGivenUp(true);
  const field = useRef<HTMLTextAreaElement>(null);
  const { turnedTo } = useRoomContext('turnedTo');
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever turns to the open conversation writes on there
  useEffect(() => {
    const element = field.current!;
    element.focus();
    moveCaretToEnd(element);
  }, [turnedTo]);

  const tell = () => onSending(waiting.current.map(({ text }) => text));
  /** In front of what was typed on. With a sentence nobody knows whether the first has arrived; the others never went. */
  const returnWaiting = (sentence?: string) => {
    const lost = waiting.current.splice(0);
    for (const { release } of lost) release();
    const notes = lost.map(({ note: { after, ...note } }, index) =>
      index === 0 ? { ...note, after, sentence: sentence! } : { ...note, sentence: HELD_BACK },
    );
    prependDraft(draft, { text: lost.map(({ text }) => text).join('\n\n'), notes: sentence ? notes : [] });
    setGivenUp(false);
  };

  const send = async () => {
    field.current?.focus();
    const message = trimPrompt(text);
    if (!message) return;
    clearDraft(draft);
    const note = { ...noteOnTheWay(mine ? (mine.at(-1)?.createdAt ?? 0) : undefined), text: message };
    waiting.current.push({ text: message, note, release: holdSent(draft, { text: message, notes: [note] }) });
    tell();
    if (waiting.current.length > 1) return;
    // A window that closes learns no more whether they arrived, also when another conversation is open by then.
    const leave = () => returnWaiting(note.sentence);
    window.addEventListener('pagehide', leave);
    // What waits behind the first must not go out in the name of the next person.
    const stopListening = desktop.auth.onChange(leave);
    while (waiting.current[0]) {
      const sent = await onSend(waiting.current[0].text);
      if (sent) {
        waiting.current.shift()?.release();
        // That one isn't the next, which may say the same.
        const next = waiting.current[0]?.note;
        if (next) next.after = sent.createdAt;
      }
      // None of them may overtake it.
      else returnWaiting(sent === null ? CONNECTION_LOST : undefined);
      tell();
    }
    window.removeEventListener('pagehide', leave);
    stopListening();
  };
  return (
    <form
      className={cn(ROOM_CHAT_COLUMN_CLASS, 'flex flex-col gap-1 pb-1')}
      onSubmit={(event) => {
        event.preventDefault();
        void send();
      }}
    >
      {/* It is about the text that has come back, until that is gone. Its own note says more than the failure. */}
      <ErrorNote text={text ? (note?.sentence ?? (isGivenUp ? '' : error)) : ''} className="pl-0" />
      <DraftNote draft={written} what={whatIsBack(note)} />
      <div className="flex items-end gap-2 rounded-xl border border-line-strong/60 bg-raised p-2.5 shadow-raised focus-within:border-accent">
        <div className="relative min-w-0 flex-1">
          <textarea
            ref={field}
            rows={1}
            aria-label={`Message ${peerName}`}
            placeholder={`Message ${peerName}`}
            value={text}
            onChange={({ target }) => changeDraft(draft, () => ({ text: target.value }))}
            onKeyDown={(event) => {
              if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
              event.preventDefault();
              void send();
            }}
            className={cn(
              HINTED_CLASS,
              'field-sizing-content block max-h-45 w-full resize-none bg-transparent px-1.5 py-1 leading-6 text-ink outline-none',
            )}
          />
          <LongHint text={`Message ${peerName}`} className="px-1.5 py-1 leading-6" />
        </div>
        <SendButton
          state={isSending && !text.trim() ? 'stopping' : 'send'}
          label="Send"
          canSubmit={text.trim() !== ''}
        />
      </div>
      <p className="px-1 text-xs text-faint">Enter to send · Shift+Enter for a new line</p>
    </form>
  );
}
