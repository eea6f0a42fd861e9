import { Wallet } from 'lucide-react';
import { useState } from 'react';
import { editOf } from '../../../common/fingerprint';
import {
  fullToolName,
  type IntegrationConnection,
  type IntegrationConnections,
  type IntegrationPolicy,
  MAX_LEASE_MINUTES,
  MIN_LEASE_MINUTES,
} from '../../../common/integrations';
import { nameSome } from '../../../common/names';
import { fetchPolicy, savePolicy } from '../../api/integrations';
import { fetchEntitlements } from '../../api/keys';
import { Banner } from '../../kit/banner';
import { Button } from '../../kit/button';
import { Input } from '../../kit/input';
import { Panel } from '../../kit/panel';
import { Segmented } from '../../kit/segmented';
import { SettingsRow } from '../../kit/settings/settings-row';
import { StatusLine } from '../../kit/settings/status-line';
import { Textarea } from '../../kit/textarea';
import { Toggle } from '../../kit/toggle';
import { useResource } from '../../lib/resource';
import { useActions } from '../../lib/use-action';
import { useRecordForm } from '../../state/record-form';
import { DraftNote } from '../../widgets/drafts/draft-note';

const WRITES = [
  { value: 'allow', label: 'Allow' },
  { value: 'approval', label: 'Require approval' },
  { value: 'disabled', label: 'Disabled' },
] as const;

const LISTS = [
  {
    field: 'toolAllowlist',
    title: 'Tool allowlist',
    description: 'When set, only these bundled tool names are exposed (one per line, e.g. linear__list_issues).',
  },
  {
    field: 'blockedTools',
    title: 'Blocked tools',
    description: 'Never exposed to runs.',
  },
  {
    field: 'customMcpHosts',
    title: 'Custom MCP hosts',
    description: 'Hostnames allowed for Custom MCP. Adding a connector also writes the host here.',
  },
] as const;

interface Props {
  orgId: string;
  policy: IntegrationPolicy;
  canManage: boolean;
  connections?: IntegrationConnections | null;
  onSaved: (policy: IntegrationPolicy) => void;
}

/** Every control saves at once, and shows only what the server has saved. */
export function PolicyPanel({ orgId, policy, canManage, connections, onSaved }: Props) {
  const { run, error, notice } = useActions();
  /** What is typed, and alone is saved: passing through the field would undo what another admin has saved. */
  const [minutes, setMinutes] = useState<string | null>(null);
  const wallet = useResource(`${orgId}/${policy.instantEnabled}`, () => fetchEntitlements(orgId)).data;
  const balance = wallet ? ` ($${((wallet.usage.walletBalanceCents ?? 0) / 100).toFixed(2)})` : '';

  /** Tells whether it was saved. */
  const report = (request: () => Promise<unknown>) => run('save', 'Failed', () => request().then(() => 'Policy saved'));
  const save = (patch: Partial<IntegrationPolicy>) => report(() => savePolicy(orgId, patch).then(onSaved));

  const saveMinutes = async () => {
    if (minutes === null) return;
    const isSaved = await save({ leaseTtlMinutes: Number(minutes) });
    if (isSaved) setMinutes((now) => (now === minutes ? null : now));
  };

  const toggle = (
    field: 'instantEnabled' | 'holdsAutomations' | 'allowLeasing' | 'leaseSlackNotify' | 'allowCustomMcp',
    label: string,
  ) => <Toggle label={label} checked={policy[field]} disabled={!canManage} onChange={(on) => save({ [field]: on })} />;

  return (
    <div className="-mt-5">
      {!canManage && (
        <Banner tone="info" className="mt-5">
          Only admins can change integration policy.
        </Banner>
      )}
      {/* Has its place before it has a text, and stays in view above the lists far down. */}
      <div className="sticky top-0 z-1 flex min-h-7 items-center has-[p]:bg-page">
        <StatusLine error={error} notice={notice} />
      </div>
      <Panel className="divide-y divide-line">
        <SettingsRow
          title={
            <span className="flex items-center gap-1.5">
              <Wallet size={14} className="text-muted" />
              Hosted tools
            </span>
          }
          description={`Use apps without connecting an account. This uses Nuvra's wallet${balance}.`}
        >
          {toggle('instantEnabled', 'Hosted tools')}
        </SettingsRow>
        <SettingsRow
          title="External writes"
          description="Approval holds each create, update or delete until a person in the session allows it. Sessions with approvals on always hold them."
        >
          <Segmented
            label="External writes"
            options={WRITES}
            value={policy.externalWrites}
            disabled={!canManage}
            onChange={(externalWrites) => save({ externalWrites })}
          />
        </SettingsRow>
        {/* Older servers always hold them. */}
        {'holdsAutomations' in policy && (
          <SettingsRow
            title="Approval for automations"
            description="Automations on Automatic write by themselves. Switched on, all but admins’ own wait too where external writes require approval."
          >
            {toggle('holdsAutomations', 'Approval for automations')}
          </SettingsRow>
        )}
        <SettingsRow
          title="Connection leasing"
          description="Let members request a teammate's personal connection for a run."
        >
          {toggle('allowLeasing', 'Connection leasing')}
        </SettingsRow>
        <SettingsRow title="Lease duration" description="Minutes an approved lease stays active.">
          <Input
            type="number"
            aria-label="Lease duration"
            className="w-20 tabular-nums"
            min={MIN_LEASE_MINUTES}
            max={MAX_LEASE_MINUTES}
            disabled={!canManage}
            value={minutes ?? policy.leaseTtlMinutes}
            onChange={(event) => setMinutes(event.target.value)}
            onBlur={saveMinutes}
          />
        </SettingsRow>
        <SettingsRow
          title="Slack lease notifications"
          description="Also ping the connection owner through the team's Slack webhook."
        >
          {toggle('leaseSlackNotify', 'Slack lease notifications')}
        </SettingsRow>
        <SettingsRow
          title="Custom MCP servers"
          description="Kill switch for custom MCP. When an admin connects one from Marketplace (Titan, a private MCP, …), this turns on and its host is allowed. Each custom connector still needs a security review before runs can use it."
        >
          {toggle('allowCustomMcp', 'Custom MCP servers')}
        </SettingsRow>
      </Panel>
      <div className="mt-4 grid gap-3 @3xl:grid-cols-3">
        {LISTS.map((list) => (
          <ListCard
            key={list.field}
            {...list}
            orgId={orgId}
            policy={policy}
            canManage={canManage}
            connections={connections}
            onSaved={onSaved}
            report={report}
          />
        ))}
      </div>
    </div>
  );
}

type ListCardProps = Props & (typeof LISTS)[number] & { report: (request: () => Promise<unknown>) => unknown };

const formOf = (list: string[]) => ({ text: list.join('\n') });
const listOf = ({ text }: ReturnType<typeof formOf>) => text.split(/[\n,]/).flatMap((piece) => piece.trim() || []);

/** A name that fits no tool holds nothing back. Which tools teammates have connected for themselves isn't known here. */
function unknownTools(names: string[], connections: IntegrationConnections | null | undefined): string[] {
  if (!connections) return [];
  const known = new Set(
    Object.values(connections).flatMap((each: IntegrationConnection[]) =>
      each.flatMap(({ provider, tools }) => tools.map(({ name }) => fullToolName(provider, name))),
    ),
  );
  return names.filter((name) => !known.has(name));
}

function ListCard({
  field,
  title,
  description,
  orgId,
  policy,
  canManage,
  connections,
  onSaved,
  report,
}: ListCardProps) {
  const draft = useRecordForm({
    place: `policy:${orgId}:${field}`,
    record: policy[field],
    canChange: canManage,
    formOf,
    texts: { text: true },
    request: (form, began, list) =>
      savePolicy(
        orgId,
        editOf<Partial<IntegrationPolicy>, Partial<IntegrationPolicy>>(
          { [field]: list },
          { [field]: listOf(form) },
          { [field]: listOf(began) },
        ),
      ),
    recordIn: (answer: IntegrationPolicy) => answer[field],
    show: onSaved,
    load: () => fetchPolicy(orgId),
  });
  const unknown = field === 'customMcpHosts' ? [] : unknownTools(policy[field], connections);
  return (
    <Panel className="flex flex-col gap-2 p-4">
      <div className="grow">
        <h3 className="text-ink">{title}</h3>
        <p className="text-sm break-words text-muted">{description}</p>
      </div>
      <DraftNote draft={draft} saved={policy[field].join('\n')} />
      <Textarea
        aria-label={title}
        rows={5}
        spellCheck={false}
        className="font-mono text-sm"
        disabled={!canManage}
        value={draft.value.text}
        onChange={(event) => draft.change({ text: event.target.value })}
      />
      {unknown.length > 0 && (
        <p className="text-sm wrap-anywhere text-warning-text">
          No tool under “Connected” is called {nameSome(unknown)}.
        </p>
      )}
      <Button
        size="sm"
        className="self-end"
        disabled={!canManage || draft.isOvertaken}
        onClick={() => report(draft.save)}
      >
        Save
      </Button>
    </Panel>
  );
}
