import { ArrowUpRight, GitPullRequest, Share2 } from 'lucide-react';
import { useMemo, useState } from 'react';
import type { RoomAgent } from '../../../common/rooms';
import { ArdixSourceRow } from '../../chat/ardix/sources';
import { CHIP_BUTTON } from '../../chat/fold-chip';
import { FilesChangedChip } from '../../chat/message/files-changed-chip';
import { GenerativeUi } from '../../chat/message/visuals/generative-ui';
import { Markdown } from '../../content/markdown/markdown';
import { Badge } from '../../kit/badge';
import { AgentMark } from '../../kit/brand/agent-mark';
import { Label } from '../../kit/label';
import { MenuItem } from '../../kit/menu-item';
import { Popover } from '../../kit/popover';
import { cn } from '../../lib/cn';
import { counted } from '../../lib/counted';
import { Link } from '../../navigation/router';
import { useIsViewer, useRoomContext } from '../context/room-context';
import { AgentAvatar, AgentLogo } from './agent-marks';
import { ACTION_BTN } from './post-action';
import { PostCards } from './post-cards';
import type { PostRow } from './post-rows';
import { AUTHOR_CLASS, PostShell } from './post-shell';
import { plainPreview } from './post-text';
import { useSpace } from './space-context';
import { type AgentEntry, isArdixPost, prNumber, truncatePreview } from './space-entry';
import { ReplyButton, ThreadSummaryRow } from './thread-links';

type Props = Pick<PostRow, 'replies' | 'continued' | 'inThread'> & { entry: AgentEntry };

/** What an agent made of the work that it was handed in a space, or an answer of Ardix. */
export function SpaceAgentPost({ entry, replies, continued, inThread }: Props) {
  const { agentById, openAgent } = useSpace();
  const { key, content, stats } = entry;
  // Nobody is to approve what they haven't seen.
  const isAsking = entry.cards?.some(({ planStatus }) => planStatus === 'pending') ?? false;
  const [isExpanded, setExpanded] = useState(inThread || isAsking);
  const isLong = useMemo(() => truncatePreview(plainPreview(content)).truncated, [content]);
  const isArdix = isArdixPost(entry);
  const agent = agentById.get(entry.agentId);
  const open = () => openAgent(entry.agentId);
  return (
    <PostShell
      postKey={key}
      ts={entry.ts}
      continued={continued}
      avatar={isArdix ? <AgentMark size={36} /> : <AgentAvatar agent={agent} onClick={open} />}
      header={
        isArdix ? (
          <>
            <span className={AUTHOR_CLASS}>Ardix</span>
            {entry.ambient && <Badge className="h-4 px-1.5">Stepped in</Badge>}
          </>
        ) : (
          <>
            <button type="button" onClick={open} className={cn(AUTHOR_CLASS, 'hover:underline')}>
              {agent?.label ?? 'Agent'}
            </button>
            <Badge className="h-4 rounded-xs px-1 tracking-[0.04em] uppercase">Agent</Badge>
          </>
        )
      }
      toolbar={
        <>
          {!inThread && <ReplyButton rootKey={key} />}
          <HandoffMenu entry={entry} />
          {!isArdix && (
            <button type="button" title="Open this agent's full run" onClick={open} className={ACTION_BTN}>
              {stats.steps === 0 ? 'Open agent' : counted(stats.steps, 'step')}
              <ArrowUpRight size={12} strokeWidth={2} />
            </button>
          )}
        </>
      }
    >
      {/* In the post itself, since one that follows another of Ardix has no header. */}
      {entry.rule && (
        <p className="text-sm text-muted">
          From {entry.rule.author}’s automation “{entry.rule.name}”
        </p>
      )}
      {/* The fade stands at the cut, so a text that is low enough doesn't get it. */}
      <div
        className={cn(
          isLong && !isExpanded && 'max-h-28 overflow-clip [mask-image:linear-gradient(#000_5rem,transparent_7rem)]',
        )}
      >
        <Markdown
          byAgent
          content={content}
          className={cn('text-base', entry.error && 'text-danger-text [&_p]:text-danger-text')}
        />
      </div>
      {entry.ui?.map((ui, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a finished turn's visuals keep their order
        <div key={index} className="mt-2">
          <GenerativeUi ui={ui} />
        </div>
      ))}
      <ArdixSourceRow sources={entry.sources} />
      {isLong && !inThread && (
        <button
          type="button"
          onClick={() => setExpanded(!isExpanded)}
          className={cn(ACTION_BTN, 'mt-0.5 -ml-1.5 flex font-medium text-accent-text')}
        >
          {isExpanded ? 'Show less' : 'Read more'}
        </button>
      )}
      {entry.cards && <PostCards entry={entry} />}
      <RunSummary entry={entry} />
      {!inThread && <ThreadSummaryRow rootKey={key} replies={replies} />}
    </PostShell>
  );
}

function RunSummary({ entry: { edits = [], stats } }: { entry: AgentEntry }) {
  const { prUrls } = stats;
  if (edits.length === 0 && prUrls.length === 0) return null;
  return (
    <div className="mt-1.5 flex flex-wrap gap-1.5">
      {edits.length > 0 && <FilesChangedChip edits={edits} />}
      {prUrls.map((url) => (
        <Link key={url} href={url} target="_blank" rel="noreferrer" className={CHIP_BUTTON}>
          <GitPullRequest size={14} />
          PR #{prNumber(url)}
          <ArrowUpRight size={12} strokeWidth={2} />
        </Link>
      ))}
    </div>
  );
}

function HandoffMenu({ entry }: { entry: AgentEntry }) {
  const { agents, startHandoff } = useSpace();
  const isViewer = useIsViewer();
  const targets = agents.filter(({ id, status }) => id !== entry.agentId && status !== 'stopped');
  if (targets.length === 0 || isViewer) return null;
  return (
    <Popover
      align="end"
      label="Send to"
      trigger={
        <button type="button" title="Send this reply to another agent" className={ACTION_BTN}>
          <Share2 size={12} />
          Hand off
        </button>
      }
    >
      <Label className="px-2 py-1">Send to</Label>
      {targets.map((agent) => (
        <HandoffTarget key={agent.id} agent={agent} onSelect={() => startHandoff(entry, agent.id)} />
      ))}
    </Popover>
  );
}

function HandoffTarget({ agent, onSelect }: { agent: RoomAgent; onSelect: () => void }) {
  const { statusByAgent } = useRoomContext();
  return (
    <MenuItem onSelect={onSelect} hint={statusByAgent[agent.id] === 'running' ? 'busy' : undefined}>
      <span className="flex items-center gap-2">
        <AgentLogo agent={agent} size={14} />
        <span className="truncate">{agent.label}</span>
      </span>
    </MenuItem>
  );
}
