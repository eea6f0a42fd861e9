/*
 * Draws the settings navigation: the workspace's identity and a button for each tab, grouped as
 * settingsGroups gives them. The open tab comes in as a prop and a press goes out through
 * onSelect, so no selection is held here. An effect keeps the open tab's button in sight when the
 * buttons form a scrolling row.
 */
import { useEffect, useRef } from 'react';
import { Label } from '../../kit/label';
import { UserAvatar } from '../../kit/user-avatar';
import { WorkspaceMark } from '../../kit/workspace-mark';
import { cn } from '../../lib/cn';
import { listen } from '../../lib/listen';
import { scrollInRow } from '../../lib/scroll-in-row';
import { type SettingsTab, settingsGroups } from './settings-tabs';

/**
 * What the identity block shows. The names and pictures belong to two things, the workspace and
 * the signed-in person, whose avatar sits on the corner of the workspace's mark.
 */
export interface Identity {
  name: string;
  seed: string;
  pictureUrl: string | null;
  /**
   * May be empty, as it is for a team whose record hasn't arrived yet.
   */
  roleLine: string;
  userId: string;
  userName: string;
  userPictureUrl?: string;
}

interface Props {
  tab: SettingsTab;
  isTeam: boolean;
  identity: Identity;
  onSelect: (tab: SettingsTab) => void;
}

/** A column that stays in view on a wide page, one scrolling row on a narrow one. */
export function SettingsNav({ tab, isTeam, identity, onSelect }: Props) {
  const nav = useRef<HTMLElement>(null);
  // Runs for a new tab and again when the window is resized, because a new width can move the
  // button out of view. The returned value of listen serves as the effect's cleanup, so a handler
  // for the former tab doesn't stay behind.
  useEffect(() => {
    // The selector depends on the data-tab attribute of the buttons below; both have to change
    // together.
    const centre = () => scrollInRow(nav.current, `[data-tab="${tab}"]`);
    centre();
    return listen(window, { resize: centre });
  }, [tab]);

  return (
    <nav
      ref={nav}
      aria-label="Settings"
      className="relative flex shrink-0 gap-0.5 overflow-x-auto [scrollbar-width:none] @3xl:sticky @3xl:top-8 @3xl:w-48 @3xl:flex-col @3xl:gap-4 @3xl:self-start @3xl:overflow-visible"
    >
      <WorkspaceIdentity {...identity} />
      {settingsGroups(isTeam).map((group) => (
        <div key={group.label} className="flex gap-0.5 @3xl:flex-col">
          <Label className="mb-1 hidden px-2 @3xl:block">{group.label}</Label>
          {group.tabs.map(({ id, label, icon: Icon }) => (
            <button
              key={id}
              type="button"
              data-tab={id}
              aria-current={id === tab ? 'page' : undefined}
              onClick={() => onSelect(id)}
              className={cn(
                'flex h-8 shrink-0 items-center gap-2.5 rounded-md px-2 whitespace-nowrap -outline-offset-2 transition-colors duration-(--time-hover)',
                id === tab
                  ? 'bg-raised font-medium text-ink shadow-raised ring-1 ring-line ring-inset'
                  : 'text-secondary hover:bg-control hover:text-ink',
              )}
            >
              <Icon size={16} className={cn(id !== tab && 'text-muted')} />
              {label}
            </button>
          ))}
        </div>
      ))}
    </nav>
  );
}

/**
 * Hidden in the narrow layout, where the row has room for the buttons alone. The min-w-0 on the
 * text column lets long names truncate instead of widening the navigation.
 */
function WorkspaceIdentity({ name, seed, pictureUrl, roleLine, userId, userName, userPictureUrl }: Identity) {
  return (
    <div className="hidden items-center gap-3 px-1 @3xl:flex">
      <span className="relative flex shrink-0">
        <WorkspaceMark seed={seed} label={name} avatarUrl={pictureUrl} size={40} radius={10} />
        <UserAvatar
          name={userName}
          seed={userId}
          avatarUrl={userPictureUrl}
          size={20}
          className="absolute -right-1.5 -bottom-1.5 ring-2 ring-page"
        />
      </span>
      <div className="min-w-0">
        <div className="truncate font-medium text-ink">{name}</div>
        <div className="truncate text-sm text-muted">{roleLine}</div>
      </div>
    </div>
  );
}
