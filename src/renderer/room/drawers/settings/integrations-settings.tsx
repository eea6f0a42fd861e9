/*
 * Loads a room's integrations and shows the person's own accounts beside the connections that the
 * team shares. A switch sends its change to the server, and the answer replaces the loaded data,
 * from which the whole section is drawn again. Loading, failure and content are checked
 * independently of one another, while failed switches report in the status line at the end.
 */
import type { ReactNode } from 'react';
import type { RoomIntegrations } from '../../../../common/integrations';
import { fetchRoomIntegrations, setRoomTeamConnection } from '../../../api/integrations';
import { LoadError } from '../../../kit/load-error';
import { StatusLine } from '../../../kit/settings/status-line';
import { SettingsSection } from '../../../kit/settings-rows';
import { Toggle } from '../../../kit/settings-toggle';
import { Skeleton } from '../../../kit/skeleton';
import { useResource } from '../../../lib/resource';
import { useActions } from '../../../lib/use-action';
import { Link } from '../../../navigation/router';
import { useRoomContext, useRoomValue } from '../../context/room-context';

/**
 * Taken from the response type, so that it follows any change to the shape of a team entry.
 */
type TeamConnection = RoomIntegrations['team'][number];

const LINK = 'text-accent-text underline decoration-accent-line underline-offset-2 hover:decoration-current';

/** Which connections the room's agents use on the person's behalf, and which of the team's stay out of this room. */
export function RoomIntegrationsSection() {
  const { roomId } = useRoomContext();
  // Selected on its own because both requests and the links below need it. It is an empty string
  // as long as the room info is absent or names no team.
  const orgId = useRoomValue(({ roomInfo }) => roomInfo?.orgId ?? '');
  const integrations = useResource(roomId, () => fetchRoomIntegrations(orgId, roomId));
  const { data: info, loading, error, reload, update } = integrations;
  // Actions are tracked by connection id: a running change disables its own switch, and the others
  // can still be used.
  const switches = useActions();
  // The switch isn't moved ahead of the answer: `checked` is read from the loaded data, which
  // changes when the server's reply is put in its place. After a failed request the data is
  // untouched, so the switch still shows the last known state.
  const toggle = ({ id }: TeamConnection, enabled: boolean) => {
    const request = () => setRoomTeamConnection(orgId, roomId, id, enabled);
    void switches.run(id, 'Failed to update', request, (next) => update(() => next));
  };
  // The id is encoded so that its characters can't end the parameter early: an id of "a&b" becomes
  // "org=a%26b". The marketplace link can then append its tab with "&", since the query has
  // already begun.
  const screen = `/integrations?org=${encodeURIComponent(orgId)}`;
  const marketplace = `${screen}&tab=marketplace`;
  // An account without `isUsed` counts as used, and just an explicit false adds the "can’t be used
  // yet" note. An empty list joins to an empty string, which is falsy, so the links for connecting
  // appear instead. The note about using one's own account needs the same provider and a usable
  // account: one that can't be used yet doesn't count.
  return (
    <SettingsSection title="Integrations">
      {loading && <Skeleton className="h-48" />}
      {error && <LoadError message={error} onRetry={reload} />}
      {info && (
        <>
          <Card
            title="Your accounts"
            line="Used automatically when you message an agent here. Everyone in the room sees what agents read and do with them."
          >
            {info.mine
              .map(({ label, isUsed = true }) => (isUsed ? label : `${label} (can’t be used yet)`))
              .join(' · ') || (
              <>
                None connected.{' '}
                <Link href={screen} className={LINK}>
                  Connect yours
                </Link>{' '}
                ·{' '}
                <Link href={marketplace} className={LINK}>
                  Add a custom connector
                </Link>
              </>
            )}
          </Card>
          <Card
            title="Team connections"
            line="On by default. Agents use these for anyone who hasn't connected that app themselves. Turn one off to keep it out of this room."
          >
            {info.team.length === 0 && (
              <>
                The team has no shared connections.{' '}
                <Link href={marketplace} className={LINK}>
                  Add Gmail, Titan, or a custom MCP
                </Link>
              </>
            )}
            {info.team.map((connection) => (
              <div key={connection.id} className="flex items-center gap-3 border-t border-line py-2 last:pb-0">
                <div className="min-w-0 flex-1">
                  <p className="truncate text-base text-ink">{connection.label}</p>
                  <p className="text-sm text-muted">
                    {connection.teamAccess === 'read_write' ? 'Read & write' : 'Read only'}
                    {info.mine.some(({ provider, isUsed = true }) => isUsed && provider === connection.provider) &&
                      ' · you use your own account'}
                  </p>
                </div>
                <span
                  className="flex"
                  title={info.canManage ? undefined : 'Only the room owner, editors, or team admins can change this'}
                >
                  <Toggle
                    label={`Use ${connection.label} in this room`}
                    checked={connection.enabledInRoom}
                    disabled={!info.canManage || switches.pending.includes(connection.id)}
                    onChange={(enabled) => toggle(connection, enabled)}
                  />
                </span>
              </div>
            ))}
          </Card>
        </>
      )}
      <StatusLine error={switches.error} />
    </SettingsSection>
  );
}

/**
 * Frame shared by both groups. `line` explains the group, and the children may be plain text or
 * rows.
 */
const Card = ({ title, line, children }: { title: string; line: string; children: ReactNode }) => (
  <div className="rounded-lg border border-line bg-page px-3.5 py-3">
    <h4 className="font-medium text-ink">{title}</h4>
    <p className="text-sm text-muted">{line}</p>
    <div className="mt-2 text-ui wrap-anywhere text-secondary">{children}</div>
  </div>
);
