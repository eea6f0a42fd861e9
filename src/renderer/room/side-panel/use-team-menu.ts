import { Check, Link2, type LucideIcon, Settings, UserPlus, Users } from 'lucide-react';
import { platformConfig } from '../../api/platform';
import { useCopy } from '../../lib/use-copy';
import { roomHref } from '../../navigation/room-href';
import { linkReach } from '../../widgets/invites/local-link-note';
import { useRoomContext, useRoomValue } from '../context/room-context';

export interface TeamMenuAction {
  key: string;
  icon: LucideIcon;
  label: string;
  hint?: string;
  done?: boolean;
  keepOpen?: boolean;
  onSelect: () => void;
}

const COPIED_MS = 1600;

/** What can be done with the open room from its menu. */
export function useTeamMenu(): { actions: TeamMenuAction[]; memberCount: number } {
  const room = useRoomContext();
  const memberCount = useRoomValue(({ liveMembers }) => liveMembers.length);
  const [isCopied, copyText] = useCopy(COPIED_MS);
  const copy = () => copyText(`${platformConfig.publicWebOrigin()}${roomHref(room.roomId)}`);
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
      icon: isCopied ? Check : Link2,
      label: isCopied ? 'Link copied' : 'Copy team link',
      hint: linkReach(),
      done: isCopied,
      keepOpen: true,
      onSelect: copy,
    },
  ];
  return { actions, memberCount };
}
