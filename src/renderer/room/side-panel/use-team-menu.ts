import { Check, Link2, type LucideIcon, Settings, UserPlus, Users } from 'lucide-react';
import { useEffect, useState } from 'react';
import { platformConfig } from '../../api/platform';
import { roomHref } from '../../navigation/room-href';
import { useRoomContext, useRoomValue } from '../context/room-context';

export interface TeamMenuAction {
  key: string;
  icon: LucideIcon;
  label: string;
  hint?: string;
  keepOpen?: boolean;
  onSelect: () => void;
}

const COPIED_MS = 1600;

/** What can be done with the open room from its menu. */
export function useTeamMenu(): { actions: TeamMenuAction[]; memberCount: number } {
  const room = useRoomContext('roomId', 'canManage', 'setSettingsOpen', 'setInviteOpen', 'setRosterOpen');
  const memberCount = useRoomValue(({ liveMembers }) => liveMembers.length);
  const [copiedAt, setCopiedAt] = useState(0);
  useEffect(() => {
    if (!copiedAt) return;
    const timer = setTimeout(() => setCopiedAt(0), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copiedAt]);

  const copy = () =>
    navigator.clipboard?.writeText(`${platformConfig.publicWebOrigin()}${roomHref(room.roomId)}`).then(
      () => setCopiedAt(Date.now()),
      // The label stays, so nobody believes that it was copied.
      () => {},
    );
  const invite = { key: 'invite', icon: UserPlus, label: 'Invite members', onSelect: () => room.setInviteOpen(true) };
  const actions = [
    { key: 'settings', icon: Settings, label: 'Team settings', onSelect: () => room.setSettingsOpen(true) },
    ...(room.canManage ? [invite] : []),
    {
      key: 'members',
      icon: Users,
      label: 'Members',
      hint: memberCount ? String(memberCount) : undefined,
      onSelect: () => room.setRosterOpen(true),
    },
    {
      key: 'copy',
      icon: copiedAt ? Check : Link2,
      label: copiedAt ? 'Link copied' : 'Copy team link',
      keepOpen: true,
      onSelect: copy,
    },
  ];
  return { actions, memberCount };
}
