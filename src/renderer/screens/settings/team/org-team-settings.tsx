import { useEffect, useEffectEvent } from 'react';
import type { Org } from '../../../../common/workspaces';
import { fetchOrg, fetchOrgMembers } from '../../../api/orgs';
import { LoadError } from '../../../kit/load-error';
import { keeping } from '../../../lib/keep-unchanged';
import { useResource } from '../../../lib/resource';
import { useActions } from '../../../lib/use-action';
import { canManageOrg } from '../../../state/workspace-roles';
import { DangerZone } from './danger-zone';
import { InvitesCard } from './invites-card';
import { MembersCard } from './members-card';
import type { Team } from './team';
import { TeamHeader } from './team-header';
import { TeamProfileCard } from './team-profile-card';

interface Props {
  view: 'general' | 'members';
  orgId: string;
  userId: string;
  /** Called with every fresh record of the workspace. */
  onOrgChange: (org: Org) => void;
}

/** Whoever was invited joins in a browser, and others give roles, while this is still open here. */
const POLL_MS = 5000;

async function fetchTeam(orgId: string) {
  const [org, members] = await Promise.all([fetchOrg(orgId), fetchOrgMembers(orgId)]);
  return { org, members };
}

/** The cards of "General" and "Members". Rights only choose the controls here; the server enforces them. */
export function OrgTeamSettings({ view, orgId, userId, onOrgChange }: Props) {
  const { data, error, reload, update } = useResource(orgId, keeping(fetchTeam), { every: POLL_MS });
  const action: Team['action'] = useActions();

  const org = data?.org;
  const report = useEffectEvent(onOrgChange);
  useEffect(() => {
    if (org) report(org);
  }, [org]);

  const failure = error && <LoadError message={error} onRetry={reload} />;
  if (!data) return failure || <p className="animate-late text-muted">Loading workspace…</p>;

  const team: Team = {
    ...data,
    userId,
    canManage: canManageOrg(data.org.role),
    action,
    setOrg: (next) => update((held) => held && { ...held, org: next }),
    reload,
  };
  return (
    <>
      {failure}
      {view === 'general' ? (
        <>
          <TeamHeader {...team} />
          {/* A transfer changes the role: the fields start over from what is stored. */}
          <TeamProfileCard key={data.org.role} {...team} />
          <DangerZone {...team} />
        </>
      ) : (
        <>
          <MembersCard {...team} />
          <InvitesCard {...team} />
        </>
      )}
    </>
  );
}
