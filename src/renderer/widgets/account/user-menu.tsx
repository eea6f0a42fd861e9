import {
  AppWindow,
  CircleArrowUp,
  ExternalLink,
  LogOut,
  type LucideIcon,
  Monitor,
  Moon,
  Power,
  RotateCw,
  SlidersHorizontal,
  SquareTerminal,
  Sun,
  User,
} from 'lucide-react';
import { HOST_MENU, type HostMenuAction } from '../../../common/host-menu';
import { desktop, IS_MAC, WEB_URL } from '../../api/platform';
import { formatAccelerator } from '../../kit/format-accelerator';
import { MenuItem } from '../../kit/menu-item';
import { MenuSeparator } from '../../kit/menu-separator';
import { Popover } from '../../kit/popover';
import { UserAvatar } from '../../kit/user-avatar';
import { cn } from '../../lib/cn';
import { useOpenPage } from '../../navigation/shell-actions';
import { useAuth } from '../../state/auth';
import { type ThemePreference, useTheme } from '../../state/theme';
import { useSignOut } from './use-sign-out';

const THEMES: readonly { value: ThemePreference; label: string; icon: LucideIcon }[] = [
  { value: 'light', label: 'Light', icon: Sun },
  { value: 'dark', label: 'Dark', icon: Moon },
  { value: 'system', label: 'System', icon: Monitor },
];

const HOST_ICONS: Record<HostMenuAction, LucideIcon> = {
  'new-window': AppWindow,
  'reload-window': RotateCw,
  'check-for-updates': CircleArrowUp,
  'agent-cli-setup': SquareTerminal,
  quit: Power,
};

const hint = (accelerator: string) => formatAccelerator(accelerator).join(IS_MAC ? '' : '+');

interface Props {
  placement?: 'above' | 'below';
  /** Shows name and e-mail address beside the face. */
  showDetails?: boolean;
}

/** The person's own menu: account, theme and what the application itself offers. */
export function UserMenu({ placement = 'below', showDetails = false }: Props) {
  const { user, avatarUrl } = useAuth();
  const { theme, setTheme } = useTheme();
  const openPage = useOpenPage();
  const signOut = useSignOut();
  if (!user) return null;

  const details = (
    <span className="flex min-w-0 flex-1 flex-col text-left">
      <span className="truncate font-medium text-ink">{user.name}</span>{' '}
      <span className="truncate text-sm text-muted">{user.email}</span>
    </span>
  );
  return (
    <Popover
      side={placement === 'above' ? 'top' : 'bottom'}
      align={placement === 'above' ? 'start' : 'end'}
      label="Account"
      className="w-60"
      trigger={
        <button
          type="button"
          aria-label={showDetails ? `Account menu: ${user.name} ${user.email}` : 'Account menu'}
          title={user.email}
          className={cn(
            'flex items-center gap-2.5 transition-colors duration-(--time-hover)',
            placement === 'above'
              ? 'h-12.5 w-full rounded-md px-2 hover:bg-control aria-expanded:bg-control'
              : 'size-8 justify-center rounded-full',
          )}
        >
          <UserAvatar name={user.name} seed={user.id} avatarUrl={avatarUrl} />
          {showDetails && details}
        </button>
      }
    >
      <div className="flex px-2 py-1.5">{details}</div>
      <MenuSeparator />
      <MenuItem icon={User} onSelect={() => openPage('/profile')}>
        Profile
      </MenuItem>
      <MenuItem icon={Monitor} onSelect={() => openPage('/machines')}>
        Machines
      </MenuItem>
      <MenuItem icon={SlidersHorizontal} hint={hint('CmdOrCtrl+,')} onSelect={() => openPage('/preferences')}>
        Preferences
      </MenuItem>
      <MenuItem icon={ExternalLink} onSelect={() => void desktop.openExternal(`${WEB_URL}/profile`)}>
        Manage account
      </MenuItem>
      <MenuSeparator />
      {THEMES.map(({ value, label, icon }) => (
        <MenuItem key={value} icon={icon} checked={theme === value} keepOpen onSelect={() => setTheme(value)}>
          {label} theme
        </MenuItem>
      ))}
      <MenuSeparator />
      {HOST_MENU.map(({ action, label, accelerator }) => (
        <MenuItem
          key={action}
          icon={HOST_ICONS[action]}
          hint={accelerator && hint(accelerator)}
          onSelect={() => desktop.selectMenu(action)}
        >
          {label}
        </MenuItem>
      ))}
      <MenuSeparator />
      <MenuItem icon={LogOut} danger onSelect={() => void signOut()}>
        Sign out
      </MenuItem>
    </Popover>
  );
}
