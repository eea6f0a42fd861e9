import { RefreshCw, Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { IntegrationConnection } from '../../../../common/integrations';
import { deleteConnection, testConnection, updateConnection } from '../../../api/integrations';
import { Badge } from '../../../kit/badge';
import { Button } from '../../../kit/button';
import { IconButton } from '../../../kit/icon-button';
import { Segmented } from '../../../kit/segmented';
import { StatusLine } from '../../../kit/settings/status-line';
import { useConfirm } from '../../../kit/use-confirm';
import { timeAgo } from '../../../lib/time-ago';
import { useActions } from '../../../lib/use-action';
import { ProviderMark, providerMarkForConnection } from '../provider-mark';
import type { TabProps } from '../tab-props';
import { ConnectionToolChips } from './connection-tool-chips';
import { CredentialsForm } from './credentials-form';
import { HealthBadge } from './health-badge';

const ACCESS = [
  { value: 'read', label: 'Read only' },
  { value: 'read_write', label: 'Read & write' },
] as const;

const TEAM_DETAIL = {
  read: ' · agents can read only',
  read_write: ' · agents can read & write (writes follow team policy)',
};

function detailOf({ tokenHint, tools, scope, teamAccess, lastCheckedAt, expiresAt }: IntegrationConnection): string {
  const rights = scope === 'org' ? TEAM_DETAIL[teamAccess] : ` (${tools.filter(({ write }) => write).length} write)`;
  // The day was stored as its midnight in UTC.
  const expiry = expiresAt
    ? ` · expires ${new Date(expiresAt).toLocaleDateString(undefined, { timeZone: 'UTC' })}`
    : '';
  return `${tokenHint} · ${tools.length} tools${rights} · checked ${timeAgo(lastCheckedAt)}${expiry}`;
}

interface Props extends Pick<TabProps, 'orgId' | 'marketplace' | 'onChanged'> {
  connection: IntegrationConnection;
  /** The person who looks has typed its key. */
  isOwnKey: boolean;
  canEdit: boolean;
  canReview: boolean;
}

type RowAction = 'test' | 'access' | 'review' | 'delete' | 'credentials';

export function ConnectionRow({ orgId, connection, isOwnKey, canEdit, canReview, marketplace, onChanged }: Props) {
  const { id, provider, label, securityReviewed, teamAccess, tokenHint, mcpUrl, refusal } = connection;
  const hasFailed = connection.health === 'error';
  /** A sign-in holds for its own address only. */
  const canCorrect = hasFailed && tokenHint !== 'OAuth';
  const [showsTools, setShowsTools] = useState(false);
  // Several at once: a test that hangs must not keep anybody from disconnecting.
  const { run: act, pending, error } = useActions<RowAction>();
  const confirm = useConfirm();

  const run = (action: RowAction, request: () => Promise<unknown>) =>
    act(action, 'Failed', () => request().then(onChanged));

  async function disconnect(): Promise<void> {
    const question = {
      title: `Disconnect ${label}?`,
      text: 'Runs lose these tools immediately.',
      action: 'Disconnect',
    };
    if (await confirm.ask({ ...question, danger: true })) await run('delete', () => deleteConnection(orgId, id));
  }

  return (
    <article aria-label={label} className="flex gap-3 px-4 py-3">
      <ProviderMark item={providerMarkForConnection(provider, marketplace, connection)} size={36} />
      <div className="flex min-w-0 flex-1 flex-col gap-2">
        <div className="flex flex-wrap items-start justify-between gap-x-4 gap-y-2">
          <div className="min-w-0 flex-1 basis-72">
            <div className="flex flex-wrap items-center gap-x-2 gap-y-1">
              <h3 className="min-w-0 font-medium break-words text-ink">{label}</h3>
              <HealthBadge connection={connection} />
              {provider === 'custom' && !securityReviewed && <Badge tone="warning">Needs security review</Badge>}
            </div>
            <p className="mt-0.5 text-sm text-muted">{detailOf(connection)}</p>
            {hasFailed && <p className="text-sm text-danger-text">{connection.lastError}</p>}
            {refusal && <p className="text-sm text-warning-text">{`No agent can use it: ${refusal}`}</p>}
          </div>
          <div className="flex flex-wrap items-center gap-1.5">
            <Button size="sm" variant="ghost" aria-expanded={showsTools} onClick={() => setShowsTools(!showsTools)}>
              {showsTools ? 'Hide tools' : 'Tools'}
            </Button>
            {canEdit && (
              <Button
                size="sm"
                icon={RefreshCw}
                busy={pending.includes('test')}
                onClick={() => run('test', () => testConnection(orgId, id))}
              >
                Test
              </Button>
            )}
            {canReview && (
              <Segmented
                label="What agents can do"
                options={ACCESS}
                value={teamAccess}
                disabled={pending.includes('access')}
                onChange={(level) => {
                  if (level !== teamAccess)
                    void run('access', () => updateConnection(orgId, id, { teamAccess: level }));
                }}
              />
            )}
            {canReview && provider === 'custom' && (
              <Button
                size="sm"
                variant={securityReviewed ? 'secondary' : 'success'}
                onClick={() =>
                  run('review', () => updateConnection(orgId, id, { securityReviewed: !securityReviewed }))
                }
              >
                {securityReviewed ? 'Revoke review' : 'Mark reviewed'}
              </Button>
            )}
            {canEdit && (
              <IconButton
                icon={Trash2}
                size="sm"
                label={`Disconnect ${label}`}
                tooltip="Disconnect"
                danger
                onClick={disconnect}
              />
            )}
          </div>
        </div>
        {showsTools && <ConnectionToolChips {...connection} />}
        {canEdit && (canCorrect || showsTools) && (
          <CredentialsForm
            mcpUrl={canCorrect ? mcpUrl : undefined}
            isKeyOfOther={!isOwnKey && tokenHint !== 'No key'}
            busy={pending.includes('credentials')}
            onSave={(patch, onSaved) => run('credentials', () => updateConnection(orgId, id, patch).then(onSaved))}
          />
        )}
        <StatusLine error={error} />
      </div>
    </article>
  );
}
