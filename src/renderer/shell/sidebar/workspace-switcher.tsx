import {
  Building2,
  Check,
  ChevronDown,
  ChevronUp,
  Globe,
  Layers,
  LogOut,
  Plus,
  Sun,
  User,
  UserPlus,
} from 'lucide-react';
import { useState } from 'react';
import type { Org } from '../../../common/workspaces';
import { desktop, platformConfig } from '../../api/platform';
import type { WorkspaceScope } from '../../api/workspace-scope';
import { Label } from '../../kit/label';
import { MenuItem } from '../../kit/menu-item';
import { MenuLink } from '../../kit/menu-link';
import { MenuSeparator } from '../../kit/menu-separator';
import { Popover } from '../../kit/popover';
import { Segmented } from '../../kit/segmented';
import { Skeleton } from '../../kit/skeleton';
import { WorkspaceMark } from '../../kit/workspace-mark';
import { cn } from '../../lib/cn';
import { useResource } from '../../lib/resource';
import { settingsHref } from '../../navigation/settings-href';
import { useOrgsError } from '../../state/orgs-store';
import { useTheme } from '../../state/theme';
import { orgWebsite, truncateLabel, workspaceInitial } from '../../state/workspace-labels';
import { useSignOut } from '../../widgets/account/use-sign-out';

interface SwitcherEntry {
  /** "personal" or a team's id. */
  id: WorkspaceScope;
  name: string;
  org?: Org;
}

interface Props {
  scope: WorkspaceScope;
  orgs: Org[];
  userEmail?: string;
  onSelectScope: (scope: WorkspaceScope) => void;
  onNewTeam: () => void;
}

/** The list begins near the current workspace. */
function showInList(option: HTMLElement | null): void {
  const list = option?.closest<HTMLElement>('.overflow-y-auto');
  if (option && list) list.scrollTop = option.offsetTop - list.offsetTop - 2 * option.offsetHeight;
}

/** The team's name by its sessions that this computer remembers. */
const nameOffline = async (teamId: string): Promise<string | undefined> =>
  (await platformConfig.offline.listRooms(teamId)).find(({ orgName }) => orgName)?.orgName;

/** Which workspace the window works in, and what can be done with it. */
export function WorkspaceSwitcher({ scope, orgs, userEmail, onSelectScope, onNewTeam }: Props) {
  const [open, setOpen] = useState(false);
  const signOut = useSignOut();
  const { resolvedTheme, setTheme } = useTheme();
  const error = useOrgsError();

  const personal: SwitcherEntry = { id: 'personal', name: 'Personal', org: orgs.find((org) => org.isPersonal) };
  const entries: SwitcherEntry[] = [
    personal,
    ...orgs.filter((org) => !org.isPersonal).map((org) => ({ id: org.id, name: org.name, org })),
  ];
  // A team's name isn't known before the first list, and no other should stand in its place.
  const isOffline = orgs.length === 0 && error !== '';
  const remembered = useResource(isOffline && scope !== 'personal' ? scope : null, nameOffline);
  const unlisted: SwitcherEntry = orgs.length > 0 ? personal : { id: scope, name: remembered.data ?? 'Workspace' };
  const active = entries.find(({ id }) => id === scope) ?? unlisted;
  const loading = scope !== 'personal' && orgs.length === 0 && (!error || remembered.loading);
  const shownName = ({ id, name }: SwitcherEntry) => (id === 'personal' && userEmail) || name;
  const activeName = (scope === 'personal' && userEmail) || active.name;

  const mark = ({ id, org }: SwitcherEntry, label: string, size: number, radius: number) => (
    <WorkspaceMark
      seed={id === 'personal' ? `personal:${userEmail ?? ''}` : id}
      label={workspaceInitial(id, label)}
      avatarUrl={org?.avatarUrl}
      size={size}
      radius={radius}
    />
  );

  const Chevron = open ? ChevronUp : ChevronDown;
  const website = orgWebsite(active.org);
  return (
    <Popover
      open={open}
      onOpenChange={setOpen}
      label="Workspace"
      className="w-[min(320px,calc(100vw-24px))]"
      trigger={
        <button
          type="button"
          title={loading ? undefined : activeName}
          aria-label={loading ? 'Workspace' : undefined}
          className="desktop-no-drag flex h-8 min-w-0 flex-1 items-center gap-2 rounded-md px-2 text-base font-medium text-ink transition-colors duration-(--time-hover) hover:bg-control aria-expanded:bg-control"
        >
          {loading ? (
            <>
              <Skeleton className="size-5 shrink-0 rounded-sm bg-control-strong" />
              <Skeleton className="h-3 w-24 bg-control-strong" />
            </>
          ) : (
            <>
              {mark(active, activeName, 20, 5)}
              <span className="min-w-0 truncate">{truncateLabel(activeName, 22)}</span>
            </>
          )}
          <Chevron size={14} className="shrink-0 text-muted" />
        </button>
      }
    >
      <div className="flex shrink-0 items-center gap-3 p-2">
        {mark(active, activeName, 36, 10)}
        <div className="min-w-0 flex-1">
          <div className="font-medium break-words text-ink">{activeName}</div>
          {website && (
            <a
              href={website.href}
              onClick={(event) => {
                event.preventDefault();
                setOpen(false);
                void desktop.openExternal(website.href);
              }}
              className="inline-flex max-w-full items-center gap-1 text-sm text-muted hover:text-ink"
            >
              <Globe size={12} className="shrink-0" />
              <span className="truncate">{website.label}</span>
            </a>
          )}
        </div>
      </div>
      <MenuSeparator />
      <MenuLink href="/settings?tab=profile" icon={User}>
        Account Settings
      </MenuLink>
      <MenuLink href={settingsHref(scope, scope === 'personal' ? 'keys' : 'general')} icon={Building2}>
        Workspace Settings
      </MenuLink>
      {scope !== 'personal' && (
        <MenuLink href={settingsHref(scope, 'members')} icon={UserPlus}>
          Invite Members
        </MenuLink>
      )}
      <MenuLink href="/integrations" icon={Layers}>
        Apps
      </MenuLink>
      <div className="flex h-8 shrink-0 items-center gap-2 px-2 text-ui text-secondary">
        <Sun size={16} className="shrink-0" />
        <span className="min-w-0 flex-1 truncate">Appearance</span>
        <Segmented
          label="Appearance"
          value={resolvedTheme}
          options={[
            { value: 'light', label: 'Light' },
            { value: 'dark', label: 'Dark' },
          ]}
          onChange={setTheme}
        />
      </div>
      <MenuItem icon={LogOut} onSelect={() => void signOut()}>
        Logout
      </MenuItem>
      <MenuSeparator />
      <Label className="px-2 pt-1.5 pb-1">Workspace</Label>
      {/* In a low window it becomes shorter, so that what follows stays in view. A fieldset itself wouldn't scroll then. */}
      <div className={cn('mb-1 max-h-[min(240px,40vh)] overflow-y-auto', entries.length > 3 ? 'min-h-24' : 'shrink-0')}>
        <fieldset aria-label="Workspaces" className="min-w-0">
          {entries.map((entry) => {
            const name = shownName(entry);
            const site = orgWebsite(entry.org);
            const selected = entry.id === scope;
            return (
              <button
                key={entry.id}
                ref={selected ? showInList : undefined}
                type="button"
                role="menuitemradio"
                aria-checked={selected}
                onClick={() => {
                  setOpen(false);
                  onSelectScope(entry.id);
                }}
                className={cn(
                  'flex min-h-8 w-full items-center gap-2 rounded-sm px-2 py-1 text-left text-ui text-secondary transition-colors duration-(--time-hover) -outline-offset-2 hover:bg-control hover:text-ink',
                  selected && 'text-ink',
                )}
              >
                {mark(entry, name, 18, 5)}
                <span className="flex min-w-0 flex-1 flex-col">
                  <span className="truncate">{name}</span>
                  {site && <span className="truncate text-xs text-muted">{site.label}</span>}
                </span>
                {selected && <Check size={14} strokeWidth={2} className="shrink-0" />}
              </button>
            );
          })}
        </fieldset>
      </div>
      {isOffline && <p className="px-2 py-1.5 text-sm text-danger-text">{error}</p>}
      <MenuItem icon={Plus} about="A workspace with members of its own" onSelect={onNewTeam}>
        New team
      </MenuItem>
    </Popover>
  );
}
