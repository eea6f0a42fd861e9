import { useState } from 'react';
import type { AmbientDecision } from '../../../common/ask';
import type { Space } from '../../../common/room-events';
import { GENERAL_SPACE_ID } from '../../../common/spaces';
import { fetchAmbientDecisions } from '../../api/ask';
import { Badge } from '../../kit/badge';
import { Banner } from '../../kit/banner';
import { AgentMark } from '../../kit/brand/agent-mark';
import { Checkbox } from '../../kit/checkbox';
import { Dialog } from '../../kit/dialog';
import { Spinner } from '../../kit/spinner';
import { useResource } from '../../lib/resource';
import { plainPreview } from '../spaces/post-text';
import { reasonLabel, when } from './ambient-log';

const SHOWN_DECISIONS = 80;

interface Props {
  roomId: string;
  /** The space that it is opened for. */
  spaceId?: string;
  spaces?: readonly Pick<Space, 'id' | 'name'>[];
  onClose: () => void;
}

/** Why Ardix answered the room's latest posts by itself, or didn't. */
export function AmbientLogDialog({ roomId, spaceId, spaces = [], onClose }: Props) {
  const log = useResource(roomId, (id) => fetchAmbientDecisions(id, SHOWN_DECISIONS));
  const [isThisSpaceOnly, setThisSpaceOnly] = useState(Boolean(spaceId));
  const rows = log.data?.filter((row) => !isThisSpaceOnly || row.spaceId === spaceId);
  const nameOf = (id: string) =>
    id === GENERAL_SPACE_ID ? 'general' : (spaces.find((space) => space.id === id)?.name ?? id);
  return (
    <Dialog
      open
      onClose={onClose}
      className="w-[min(600px,calc(100vw-32px))]"
      label="Ambient decisions"
      title={
        <span className="flex items-center gap-2">
          <AgentMark size={20} />
          Ambient decisions
        </span>
      }
      description="Why Ardix replied or stayed quiet. Visible to hosts and editors."
      toolbar={
        spaceId && (
          // biome-ignore lint/a11y/noLabelWithoutControl: the checkbox is one
          <label className="flex w-fit items-center gap-2 pb-1 text-ui text-secondary">
            <Checkbox checked={isThisSpaceOnly} onChange={setThisSpaceOnly} />
            This space only
          </label>
        )
      }
    >
      {log.error && <Banner tone="danger">{log.error}</Banner>}
      {log.loading && <Spinner className="py-6">Loading…</Spinner>}
      {rows?.length === 0 && (
        <p className="py-6 text-muted">
          No ambient decisions yet. Turn on “Ardix: step in when useful” in a space first.
        </p>
      )}
      <ul className="flex flex-col gap-2">
        {rows?.map((row) => (
          <DecisionCard key={row.id} decision={row} spaceName={nameOf(row.spaceId)} />
        ))}
      </ul>
    </Dialog>
  );
}

function DecisionCard({ decision, spaceName }: { decision: AmbientDecision; spaceName: string }) {
  const { posted, reply, reason, cause, noul, createdAt } = decision;
  const messages = reason === 'off_record' ? [] : decision.messages;
  return (
    <li className="rounded-lg border border-line bg-surface px-3 py-2.5">
      <div className="flex flex-wrap items-center gap-x-2">
        <Badge tone={posted ? 'success' : reply ? 'warning' : 'neutral'}>
          {posted ? 'Replied' : reply ? 'Tried, no reply' : 'Stayed quiet'}
        </Badge>
        <span className="text-ink">{reasonLabel(reason)}</span>
        {noul !== null && <span className="text-xs text-faint tabular-nums">Quarn {Math.round(noul * 100)}%</span>}
        <span className="ml-auto text-xs text-faint tabular-nums">{when(createdAt)}</span>
      </div>
      <p className="mt-1 truncate text-xs text-muted">#{spaceName}</p>
      {cause && <p className="mt-0.5 text-sm wrap-anywhere text-danger-text">{cause}</p>}
      {messages.map(({ id, senderName, content }) => (
        <p key={id} className="mt-0.5 line-clamp-2 text-sm wrap-anywhere text-secondary">
          <span className="font-medium text-ink">{senderName}:</span> {plainPreview(content)}
        </p>
      ))}
    </li>
  );
}
