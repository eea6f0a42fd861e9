import type { RoomMember, RoomRole } from '../../../common/rooms';
import { removeRoomMember, updateRoomMemberRole } from '../../api/rooms';
import { Badge, type BadgeTone } from '../../kit/badge';
import { Button } from '../../kit/button';
import { Choice } from '../../kit/choice';
import { LongList } from '../../kit/long-list';
import { RightOverlay } from '../../kit/right-overlay';
import { StatusLine } from '../../kit/settings/status-line';
import { useConfirm } from '../../kit/use-confirm';
import { UserAvatar } from '../../kit/user-avatar';
import { useActions } from '../../lib/use-action';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { roomRoleLabel } from '../context/room-roles';
import { listedMembers } from '../context/room-view';

const ROW_PX = 76;
const GIVEN_ROLES = [
  ['editor', 'Editor'],
  ['viewer', 'Viewer'],
] as const;
const ROLE_TONES: Record<RoomRole, BadgeTone> = { owner: 'accent', editor: 'success', viewer: 'neutral' };

/** The room's people with role and presence. A manager changes the others' roles, or removes them. */
export function MemberRoster() {
  const room = useRoomContext();
  const members = useRoomValue(listedMembers);
  const { run, pending, error } = useActions();
  const { ask } = useConfirm();

  const changeRole = ({ userId }: RoomMember, role: 'editor' | 'viewer') =>
    run(userId, 'Failed to update role', () => updateRoomMemberRole(room.roomId, userId, role), room.setRosterMembers);
  async function remove({ userId, name }: RoomMember): Promise<void> {
    const title = `Remove ${name} from this session?`;
    const text = 'Its agents on their computers stop, and work there that isn’t pushed can’t be reached any more.';
    if (!(await ask({ title, text, action: 'Remove', danger: true }))) return;
    await run(
      userId,
      'Failed to remove member',
      () => removeRoomMember(room.roomId, userId),
      () => room.dropRosterMember(userId),
    );
  }

  return (
    <RightOverlay
      title="Members"
      subtitle="Roles, presence, and who’s driving"
      onClose={() => room.setRosterOpen(false)}
    >
      <StatusLine error={error} className="border-b border-line px-4 py-2" />
      {members.length === 0 && <p className="p-4 text-muted">No members yet</p>}
      <LongList
        role="list"
        count={members.length}
        rowHeight={() => ROW_PX}
        rowKey={(index) => members[index]!.userId}
        className="min-h-0 flex-1"
      >
        {(index) => {
          const member = members[index]!;
          return (
            <MemberRow
              member={member}
              isBusy={pending.includes(member.userId)}
              onRole={(role) => changeRole(member, role)}
              onRemove={() => remove(member)}
            />
          );
        }}
      </LongList>
    </RightOverlay>
  );
}

interface RowProps {
  member: RoomMember;
  isBusy: boolean;
  onRole: (role: 'editor' | 'viewer') => void;
  onRemove: () => void;
}

function MemberRow({ member, isBusy, onRole, onRemove }: RowProps) {
  const { userId, canManage } = useRoomContext();
  const { name, email, avatarUrl, role, online, drivingAgentIds = [] } = member;
  const driven = useRoomValue(({ agents }) =>
    drivingAgentIds.map((id) => agents.find((agent) => agent.id === id)?.label ?? id.slice(0, 6)).join(', '),
  );
  const isMe = member.userId === userId;
  return (
    // biome-ignore lint/a11y/useSemanticElements: the long list has boxes of its own between it and its rows
    <div role="listitem" className="flex h-full items-center gap-3 border-b border-line px-4">
      <UserAvatar
        name={name}
        seed={member.userId}
        avatarUrl={avatarUrl}
        size={32}
        online={online}
        ringClassName="ring-sunken"
      />
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-2">
          <span className="truncate font-medium text-ink">{isMe ? `${name} (you)` : name}</span>
          <Badge tone={ROLE_TONES[role]}>{roomRoleLabel(role)}</Badge>
        </div>
        <p className="truncate text-sm text-muted">{email || '—'}</p>
        <p className="truncate text-xs text-faint">{driven ? `Driving ${driven}` : online ? 'Online' : 'Offline'}</p>
      </div>
      {canManage && role !== 'owner' && !isMe && (
        <div className="flex w-22 shrink-0 flex-col gap-1">
          <Choice
            aria-label={`Role of ${name}`}
            className="h-7 bg-surface"
            value={role === 'viewer' ? role : 'editor'}
            options={GIVEN_ROLES}
            disabled={isBusy}
            onChange={onRole}
          />
          <Button size="sm" variant="danger" disabled={isBusy} onClick={onRemove}>
            Remove
          </Button>
        </div>
      )}
    </div>
  );
}
