import type { Org } from '../../../../common/workspaces';
import { fetchJoinableOrgs, joinOrgByDomain } from '../../../api/orgs';
import { Button } from '../../../kit/button';
import { StatusLine } from '../../../kit/settings/status-line';
import { useResource } from '../../../lib/resource';
import { useAction } from '../../../lib/use-action';
import { useOrgs } from '../../../state/orgs-store';

/** The teams that let the person in by their e-mail address; nothing where there are none. */
export function JoinableTeams({ onJoined }: { onJoined: (team: Org) => void }) {
  // Asked again whenever the person's own workspaces are others.
  const own = useOrgs().map(({ id }) => id);
  const { data: teams } = useResource(own.join(), fetchJoinableOrgs);
  const join = useAction(null, 'Failed to join team');
  if (!teams?.length) return null;
  return (
    <section aria-label="Join your company team" className="mb-6">
      <div className="rounded-lg border border-line bg-surface p-4">
        <h2 className="font-medium text-ink">Join your company team</h2>
        <p className="text-sm text-muted">These teams allow your email domain to join automatically.</p>
        {teams.map((team) => (
          <div key={team.id} className="mt-3 flex items-center gap-3">
            <bdi className="truncate font-medium text-ink">{team.name}</bdi>
            <span className="min-w-24 flex-1 truncate text-sm text-muted">
              {team.allowedDomains.map((domain) => `@${domain}`).join(', ')}
            </span>
            <Button
              size="sm"
              disabled={join.pending}
              onClick={() => join.run(() => joinOrgByDomain(team.id), onJoined)}
            >
              Join
            </Button>
          </div>
        ))}
      </div>
      <StatusLine error={join.error} className="mt-2" />
    </section>
  );
}
