import { Maximize2, X } from 'lucide-react';
import { IconButton } from '../../kit/icon-button';
import { useOrgs } from '../../state/orgs-store';
import { plainError } from '../context/refusal-note';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { AttentionBadge } from '../header/attention-badge';

/** The head of a room on the Wall: its name, what it wants, and what went wrong. */
export function TileBar() {
  const { onExpand, onRemove, setOpenThread } = useRoomContext();
  const name = useRoomValue(({ roomInfo, roomId }) => roomInfo?.name || roomId);
  const orgId = useRoomValue(({ roomInfo }) => roomInfo?.orgId);
  // Sessions of several workspaces stand side by side, and may share a name.
  const workspace = useOrgs().find(({ id, isPersonal }) => (orgId ? id === orgId : isPersonal));
  const error = useRoomValue((view) => plainError(view.actionError || view.agentError));
  const expand = () => {
    // Whoever writes here goes on in front, and not in a thread that was left open.
    setOpenThread(null);
    onExpand?.();
  };
  return (
    <>
      <header className="flex h-10 shrink-0 items-center gap-2 border-b border-line pr-1.5 pl-3">
        <h2 dir="auto" title={name} className="min-w-0 truncate font-semibold text-ink">
          {name}
        </h2>
        {workspace && (
          <span title={workspace.name} className="min-w-8 shrink-[9] truncate text-sm text-muted">
            {workspace.name}
          </span>
        )}
        <AttentionBadge />
        <div className="ml-auto flex">
          <IconButton size="sm" icon={Maximize2} label="Focus session" onClick={expand} />
          {onRemove && <IconButton size="sm" icon={X} label="Remove from wall" onClick={onRemove} />}
        </div>
      </header>
      {error && (
        <p role="alert" title={error} className="shrink-0 truncate bg-danger-soft px-3 py-1 text-sm text-danger-text">
          {error}
        </p>
      )}
    </>
  );
}
