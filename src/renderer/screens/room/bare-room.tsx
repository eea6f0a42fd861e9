import { Send, ShieldAlert, Square } from 'lucide-react';
import { type FormEvent, memo, useState } from 'react';
import type { ChatMessage, ToolApprovalRequest } from '../../../common/chat';
import type { RoomAgent } from '../../../common/rooms';
import { platformConfig } from '../../api/platform';
import { abortRoomRun, openRoom } from '../../api/rooms';
import { useParams } from '../../api/tab-nav';
import { useStreamContent } from '../../chat/stream-store';
import { resolveAgentRunStatus } from '../../room/agent-status';
import type { LiveRoom } from '../../room/live-room';
import { useRoomState, useSocket } from '../../room/use-socket';
import { useAuth } from '../../shell/auth';
import { Badge } from '../../shell/kit/badge';
import { Banner } from '../../shell/kit/banner';
import { Button } from '../../shell/kit/button';
import { Select } from '../../shell/kit/select';
import { Textarea } from '../../shell/kit/textarea';
import { failureText, useLatest } from '../../shell/latest';
import { getRoomSnapshot, rememberRoomSnapshot } from '../../shell/room-snapshots';

const COLUMN = 'mx-auto w-full max-w-[896px] px-5 @3xl:px-8';
const { offline } = platformConfig;

async function enterRoom(roomId: string) {
  const room = await openRoom(roomId);
  rememberRoomSnapshot(room);
  offline.saveRooms([room]).catch(() => {});
  return room;
}

/** A room with nothing but its conversation: read, write, stop, decide. */
export function BareRoom() {
  const { id = '' } = useParams();
  const { user } = useAuth();
  const room = useSocket(id, user?.name || 'Guest');
  return (
    <div className="flex h-full flex-col">
      <Header room={room} />
      <Transcript room={room} />
      <div className={`${COLUMN} flex flex-col gap-3 pb-5`}>
        <Approvals room={room} />
        <Composer room={room} />
      </div>
    </div>
  );
}

function Header({ room }: { room: LiveRoom }) {
  const opened = useLatest(room.id, enterRoom);
  const copy = useLatest(room.id, (id) => offline.getRoom(id));
  const connected = useRoomState(room, (state) => state.connected);
  const people = useRoomState(room, (state) => state.participants);
  const known = opened.data ?? getRoomSnapshot(room.id) ?? copy.data;
  return (
    <header className="border-b border-line py-3">
      <div className={`${COLUMN} flex items-center gap-3`}>
        <h1 className="min-w-0 flex-1 truncate text-lg font-medium">{known?.name ?? 'Session'}</h1>
        {connected && (
          <span className="truncate text-xs text-muted">{[...new Set(people.map(({ name }) => name))].join(', ')}</span>
        )}
        <Badge tone={connected ? 'success' : 'neutral'}>{connected ? 'Live' : 'Offline'}</Badge>
      </div>
    </header>
  );
}

function Transcript({ room }: { room: LiveRoom }) {
  const messages = useRoomState(room, (state) => state.messages);
  const agents = useRoomState(room, (state) => state.agents);
  const isLive = useRoomState(room, (state) => state.isLive);
  const hasMore = useRoomState(room, (state) => state.hasMoreHistory);
  const loading = useRoomState(room, (state) => state.loadingOlderHistory);
  const labels = new Map(agents.map(({ id, label }) => [id, label]));
  return (
    // Turned round, so that it starts at its end and stays there while text comes in.
    <div className="flex min-h-0 flex-1 flex-col-reverse overflow-y-auto">
      <div className={`${COLUMN} py-4`}>
        {hasMore && (
          <Button
            size="sm"
            variant="ghost"
            busy={loading}
            className="mx-auto mb-3 flex"
            onClick={() => room.actions.loadOlderHistory()}
          >
            {loading ? 'Loading earlier messages…' : 'Load earlier messages'}
          </Button>
        )}
        {messages.map((message) => (
          <Row key={message.id} message={message} agentLabel={labels.get(message.agentId ?? '')} />
        ))}
        {messages.length === 0 && (
          <p className="text-center text-muted">{isLive ? 'No messages yet.' : 'Connecting to the session…'}</p>
        )}
      </div>
    </div>
  );
}

function authorOf({ role, senderName, toolName }: ChatMessage, agentLabel = 'Agent'): string {
  if (role === 'assistant') return agentLabel;
  if (role === 'tool') return `${agentLabel} · ${toolName ?? 'tool'}`;
  return senderName ?? (role === 'user' ? 'Somebody' : 'Nuvra');
}

const Row = memo(function Row({ message, agentLabel }: { message: ChatMessage; agentLabel?: string }) {
  const { content, status, thinking } = useStreamContent(message.id, message.content, message.status, message.thinking);
  return (
    <article className="py-2 [contain-intrinsic-size:auto_60px] [content-visibility:auto]">
      <header className="flex items-baseline gap-2">
        <span className="font-semibold">{authorOf(message, agentLabel)}</span>
        <time className="text-xs text-faint tabular-nums">
          {new Date(message.ts).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' })}
        </time>
        {status === 'streaming' && <span className="animate-live text-xs text-accent-text">Writing…</span>}
      </header>
      {thinking && <p className="border-l border-line pl-3 break-words whitespace-pre-wrap text-muted">{thinking}</p>}
      <p
        className={`leading-[21px] break-words whitespace-pre-wrap ${status === 'error' ? 'text-danger-text' : ''} ${
          message.role === 'tool' ? 'line-clamp-6 font-mono text-sm text-secondary' : ''
        }`}
      >
        {content}
      </p>
    </article>
  );
});

function Approvals({ room }: { room: LiveRoom }) {
  const pending = useRoomState(room, (state) => state.pendingApprovals);
  return pending.map((request) => <Approval key={request.id} request={request} decide={room.actions.decideApproval} />);
}

function Approval({
  request: { id, toolName, detail, path },
  decide,
}: {
  request: ToolApprovalRequest;
  decide: LiveRoom['actions']['decideApproval'];
}) {
  return (
    <section className="rounded-lg border border-warning-line bg-surface p-3" aria-label={`Approval: ${toolName}`}>
      <h2 className="flex items-center gap-2 font-medium">
        <ShieldAlert size={16} strokeWidth={1.75} aria-hidden className="text-warning-text" />
        {toolName}
      </h2>
      <pre className="my-2 max-h-40 overflow-auto rounded-md border border-line bg-sunken px-2.5 py-1.5 font-mono text-sm whitespace-pre-wrap">
        {detail || path}
      </pre>
      <div className="flex gap-2">
        <Button size="sm" variant="primary" onClick={() => decide(id, true)}>
          Allow once
        </Button>
        <Button size="sm" onClick={() => decide(id, false)}>
          Deny
        </Button>
      </div>
    </section>
  );
}

function Composer({ room }: { room: LiveRoom }) {
  const agents = useRoomState(room, (state) => state.agents).filter(({ status }) => status !== 'stopped');
  const connected = useRoomState(room, (state) => state.connected);
  const error = useRoomState(room, (state) => state.agentError);
  const [chosenId, setChosenId] = useState('');
  const [text, setText] = useState('');
  const agent = agents.find(({ id }) => id === chosenId) ?? agents[0];
  const isBusy = useRoomState(room, (state) => resolveAgentRunStatus(agent, state.statusByAgent) === 'running');
  const canSend = connected && !isBusy && text.trim() !== '';

  const send = (event?: FormEvent) => {
    event?.preventDefault();
    if (!canSend) return;
    room.actions.sendPlove(text, agent?.id);
    setText('');
  };
  return (
    <form onSubmit={send} className="flex flex-col gap-2">
      {error && <Banner tone="danger">{error}</Banner>}
      <Textarea
        rows={3}
        aria-label="Message"
        placeholder={agent ? `Message ${agent.label}` : 'Message the session'}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
          event.preventDefault();
          send();
        }}
      />
      <div className="flex items-center gap-2">
        {agents.length > 1 && (
          <Select
            aria-label="Agent"
            boxClassName="w-44"
            value={agent?.id}
            onChange={(event) => setChosenId(event.target.value)}
          >
            {agents.map(({ id, label }) => (
              <option key={id} value={id}>
                {label}
              </option>
            ))}
          </Select>
        )}
        {agent && isBusy && <AgentWork key={agent.id} room={room} agent={agent} />}
        <Button type="submit" variant="primary" icon={Send} className="ml-auto" disabled={!canSend}>
          Send
        </Button>
      </div>
    </form>
  );
}

/** What the agent is doing, and the way to stop it. */
function AgentWork({ room, agent }: { room: LiveRoom; agent: RoomAgent }) {
  const detail = useRoomState(room, (state) => state.statusDetailByAgent[agent.id]);
  const [stopping, setStopping] = useState(false);
  const [failure, setFailure] = useState('');

  const stop = async () => {
    setStopping(true);
    setFailure('');
    try {
      await abortRoomRun(room.id, agent.id);
    } catch (error) {
      setFailure(failureText(error));
    }
    setStopping(false);
  };
  return (
    <>
      <Button icon={Square} busy={stopping} onClick={stop}>
        {stopping ? 'Stopping…' : 'Stop'}
      </Button>
      <span className="min-w-0 truncate text-sm text-muted" role="status">
        {failure ? <span className="text-danger-text">{failure}</span> : (detail ?? `${agent.label} is working`)}
      </span>
    </>
  );
}
