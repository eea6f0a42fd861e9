/*
 * Builds the settings page out of the address, the selected workspace and the signed-in person.
 * The address is read into a tab, an outcome and a tidier query; the tab is checked against the
 * kind of workspace and then drives the navigation, the heading and the cards. Choosing a tab
 * changes the address, and the page follows from there.
 */
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import type { AuthUser } from '../../../common/desktop';
import { useSearchParams } from '../../api/tab-nav';
import { PAGE_COLUMN_CLASS } from '../../kit/page-column';
import { PageHeader } from '../../kit/page-header';
import { StatusLine } from '../../kit/settings/status-line';
import { counted } from '../../lib/counted';
import { useRouter } from '../../navigation/router';
import { useAuth } from '../../state/auth';
import { orgRoleLabel } from '../../state/workspace-roles';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
import { SignedIn } from '../../widgets/page/signed-in';
import { usePageWorkspace } from '../../widgets/page/use-page-workspace';
import { readSettingsAddress, type SettingsAddress } from './settings-address';
import { SettingsCards } from './settings-cards';
import { type Identity, SettingsNav } from './settings-nav';
import { parseSettingsTab, type SettingsTab, settingsTabMeta } from './settings-tabs';

/** The selected workspace's settings and the person's own. */
export const SettingsPage = () => <SignedIn path="/settings">{(user) => <SettingsBody user={user} />}</SignedIn>;

function SettingsBody({ user }: { user: AuthUser }) {
  const { avatarUrl: userPictureUrl } = useAuth();
  const search = useSearchParams();
  const router = useRouter();
  // Memoised because the effect below depends on this object: a new one on each render would run
  // the effect each time.
  const address = useMemo(() => readSettingsAddress(search), [search]);
  const workspace = usePageWorkspace();
  const { activeOrg } = workspace;

  // An address that names no tab leaves the open one.
  const [asked, setAsked] = useState(address.tab);
  // Set during render, so React renders again at once without first showing the former tab. The
  // comparison ends the loop.
  if (address.tab && address.tab !== asked) setAsked(address.tab);
  const [outcome, setOutcome] = useState<SettingsAddress['outcome']>(null);

  // The outcome moves into state because the rewritten address no longer carries it.
  // "?github=app&org=a" sets the notice and is replaced by "?tab=github&org=a"; that one has a
  // null outcome, which must not clear the notice. As an effect event it can use the current
  // router without the effect depending on it.
  const follow = useEffectEvent(({ outcome, rewritten }: SettingsAddress) => {
    if (outcome) setOutcome(outcome);
    if (rewritten) router.replace(`/settings?${rewritten}`);
  });
  useEffect(() => follow(address), [address]);

  const top = useRef<HTMLDivElement>(null);
  // Drops the last notice and leaves the tab itself to the new address. The org isn't carried
  // over, so the selected workspace alone decides from then on.
  const selectTab = (next: SettingsTab) => {
    setOutcome(null);
    // The navigation stays in view, so it can be pressed far down a long tab.
    top.current?.scrollIntoView({ block: 'start' });
    router.replace(`/settings?tab=${next}`);
  };

  // Known before the list of workspaces is, so that a team never shows the personal workspace's page first.
  const isTeam = workspace.scope !== 'personal';
  // The tab asked for is kept as it came and checked on each render: "members" opens API keys as
  // long as the workspace is personal.
  const tab = parseSettingsTab(asked, isTeam);
  const { icon: Icon, label, hint } = settingsTabMeta(tab);
  // Until the team's record is there, a general name and an empty role line stand in for it. The
  // seed doesn't wait for that record, so it stays the same once the record arrives.
  const identity: Identity = {
    userId: user.id,
    userName: user.name || user.email,
    userPictureUrl,
    ...(isTeam
      ? {
          name: activeOrg?.name || 'Workspace',
          seed: workspace.scope,
          pictureUrl: activeOrg?.avatarUrl ?? null,
          roleLine: activeOrg ? `${orgRoleLabel(activeOrg.role)} · ${counted(activeOrg.memberCount, 'member')}` : '',
        }
      : { name: 'Personal', seed: `personal:${user.email}`, pictureUrl: null, roleLine: 'Just you' }),
  };

  return (
    <DashboardShell workspace={workspace}>
      <div ref={top} className={PAGE_COLUMN_CLASS}>
        <PageHeader
          title="Settings"
          description={
            isTeam
              ? `Settings for ${identity.name}. Switch workspaces in the sidebar to configure another.`
              : 'Settings for your personal workspace. Switch to a workspace in the sidebar to manage it.'
          }
        />
        <div className="flex flex-col gap-4 @3xl:flex-row @3xl:gap-10">
          <SettingsNav tab={tab} isTeam={isTeam} identity={identity} onSelect={selectTab} />
          <div className="flex min-w-0 flex-1 flex-col gap-4">
            <header>
              <h2 className="flex items-center gap-2 text-lg font-medium text-ink">
                <Icon size={16} className="text-muted" />
                {label}
              </h2>
              <p className="text-muted">{hint}</p>
            </header>
            <StatusLine {...outcome} />
            {/* Nothing that was loaded or typed for one workspace is left under the name of the next. */}
            <SettingsCards key={workspace.scope} tab={tab} workspace={workspace} userId={user.id} />
          </div>
        </div>
      </div>
    </DashboardShell>
  );
}
