import { BookOpen, ScrollText, SlidersHorizontal } from 'lucide-react';
import { useState } from 'react';
import { ASK_BOUNDS, type AskAuditRow, type AskSettings, type AskSettingsResponse } from '../../../../common/ask';
import { editOf } from '../../../../common/fingerprint';
import { fetchAskAudit, fetchAskSettings, saveAskSettings } from '../../../api/ask';
import { AgentMark } from '../../../kit/brand/agent-mark';
import { Button } from '../../../kit/button';
import { Chip } from '../../../kit/chip';
import { Dialog } from '../../../kit/dialog';
import { GhostRows } from '../../../kit/ghost-rows';
import { Input } from '../../../kit/input';
import { StatusLine } from '../../../kit/settings/status-line';
import { ROW_BASE, SettingsRow, SettingsSection } from '../../../kit/settings-rows';
import { Toggle } from '../../../kit/settings-toggle';
import { Spinner } from '../../../kit/spinner';
import { Tabs } from '../../../kit/tabs';
import { type Resource, useResource } from '../../../lib/resource';
import { timeAgo } from '../../../lib/time-ago';
import { useAction } from '../../../lib/use-action';
import { useRecordForm } from '../../../state/record-form';
import { DraftNote } from '../../../widgets/drafts/draft-note';
import { dailyLimit } from './ask-state';
import { formatLatency, OutcomeBadge } from './outcome-badge';

const TABS = [
  { id: 'sources', label: 'Sources', icon: BookOpen },
  { id: 'limits', label: 'Limits', icon: SlidersHorizontal },
  { id: 'audit', label: 'Audit', icon: ScrollText },
] as const;

const SHOWN_QUESTIONS = 12;

interface Props {
  orgId: string;
  response: AskSettingsResponse;
  onClose: () => void;
  onSaved: (response: AskSettingsResponse) => void;
}

const settingsOf = (settings: AskSettings) => settings;

/** What Ardix may read and how much, for the whole workspace. Changes are saved together. */
export function AskSettingsDialog({ orgId, response, onClose, onSaved }: Props) {
  const { canManage, usedToday } = response;
  const edited = useRecordForm({
    place: `ask-settings:${orgId}`,
    record: response.settings,
    canChange: canManage,
    formOf: settingsOf,
    texts: false,
    request: (form, began) => saveAskSettings(orgId, editOf(began, form, began)),
    recordIn: (answer: AskSettingsResponse) => answer.settings,
    show: onSaved,
    load: () => fetchAskSettings(orgId),
  });
  const draft = edited.value;
  const [isSaved, setSaved] = useState(false);
  const [chosenTab, setTab] = useState<(typeof TABS)[number]['id']>('sources');
  const saving = useAction(orgId, "Couldn't save settings");
  const log = useResource(canManage ? orgId : null, fetchAskAudit);

  const tab = chosenTab === 'audit' && !canManage ? 'sources' : chosenTab;
  const limit = dailyLimit(draft);
  const usage = `${usedToday}${limit ? `/${limit}` : ''} today`;
  const editing: Editing = {
    draft,
    isReadOnly: !canManage,
    onChange(patch) {
      edited.change(patch);
      setSaved(false);
    },
  };
  const save = () => saving.run(edited.save, () => setSaved(true));

  return (
    <Dialog
      open
      onClose={onClose}
      closeLabel="Close settings"
      className="h-156 w-[min(580px,calc(100vw-32px))]"
      title="Ardix settings"
      description={usage}
      toolbar={<Tabs tabs={TABS.filter(({ id }) => canManage || id !== 'audit')} active={tab} onChange={setTab} />}
      footer={
        tab !== 'audit' && (
          <>
            <div className="min-w-0 flex-1 self-center text-sm text-muted">
              {saving.error || isSaved ? (
                <StatusLine error={saving.error} notice="Saved" />
              ) : (
                'Changes apply to everyone in this workspace.'
              )}
            </div>
            {canManage && (
              <Button variant="primary" busy={saving.pending} disabled={edited.isOvertaken} onClick={save}>
                Save
              </Button>
            )}
          </>
        )
      }
    >
      {tab !== 'audit' && <DraftNote draft={edited} what="Unsaved changes" className="mb-3" />}
      {tab === 'sources' && <SourcesTab {...editing} usage={usage} />}
      {tab === 'limits' && <LimitsTab {...editing} />}
      {tab === 'audit' && <AuditTab log={log} />}
    </Dialog>
  );
}

interface Editing {
  draft: AskSettings;
  isReadOnly: boolean;
  onChange: (patch: Partial<AskSettings>) => void;
}

const SWITCHES = [
  {
    field: 'enabled',
    title: 'Enable Ardix',
    description: 'Turn answers on for everyone in this workspace.',
    label: 'Enable Ardix',
  },
  {
    field: 'includeRooms',
    title: 'Sessions and chats',
    description: 'Captured conversations from team-visible sessions.',
    label: 'Include sessions and chats',
  },
  {
    field: 'includePrivateRooms',
    title: 'Private sessions',
    description: 'Only content the asker is already a member of.',
    label: 'Include private sessions',
  },
  {
    field: 'includeIntegrations',
    title: 'Connected tools',
    description: 'Read-only lookups in Notion, Linear, GitHub, Sentry and other connected apps.',
    label: 'Include connected tools',
  },
] as const;

function SourcesTab({ draft, isReadOnly, onChange, usage }: Editing & { usage: string }) {
  return (
    <div className="flex flex-col gap-4">
      <div className={ROW_BASE}>
        <AgentMark size={32} />
        <div className="min-w-0 flex-1">
          <p className="font-semibold text-ink">Ardix</p>
          {isReadOnly && (
            <p className="text-sm text-muted">Only workspace owners and admins can change these controls.</p>
          )}
        </div>
        <div className="flex gap-1.5">
          <Chip className="tabular-nums">{usage}</Chip>
          <Chip>{draft.enabled ? 'On' : 'Off'}</Chip>
        </div>
      </div>
      <SettingsSection
        title="What Ardix can read"
        description="Members ask from this page and by tagging @Ardix in a session."
      >
        {SWITCHES.map(({ field, label, ...row }) => (
          <SettingsRow
            key={field}
            {...row}
            control={
              <Toggle
                label={label}
                checked={draft[field]}
                disabled={isReadOnly || (field !== 'enabled' && !draft.enabled)}
                onChange={(checked) => onChange({ [field]: checked })}
              />
            }
          />
        ))}
      </SettingsSection>
    </div>
  );
}

const NUMBERS = [
  { field: 'maxSources', title: 'Sources per answer', hint: 'Between 3 and 18 numbered sources.', whenEmpty: 0 },
  { field: 'retentionDays', title: 'Audit retention', hint: 'Days to keep the admin question log.', whenEmpty: 0 },
  {
    field: 'dailyLimitOverride',
    title: 'Daily question cap per member',
    hint: 'Leave it empty for no limit.',
    whenEmpty: null,
  },
] as const;

function LimitsTab(editing: Editing) {
  return (
    <SettingsSection title="Limits" description="How much one answer can pull, and how long the audit is kept.">
      {NUMBERS.map((number) => (
        <NumberRow key={number.field} {...number} {...editing} />
      ))}
    </SettingsSection>
  );
}

function NumberRow({ field, title, hint, whenEmpty, draft, isReadOnly, onChange }: (typeof NUMBERS)[number] & Editing) {
  // An emptied field stays empty to type into, although its number is 0.
  const [typed, setTyped] = useState('');
  const numberOf = (text: string) => (text === '' ? whenEmpty : Number(text));
  const [min, max] = ASK_BOUNDS[field];
  return (
    <SettingsRow
      title={title}
      description={hint}
      control={
        <Input
          type="number"
          aria-label={title}
          min={min}
          max={max}
          disabled={isReadOnly}
          className="w-24 tabular-nums"
          value={numberOf(typed) === draft[field] ? typed : (draft[field] ?? '')}
          onChange={({ target: { value } }) => {
            setTyped(value);
            onChange({ [field]: numberOf(value) });
          }}
        />
      }
    />
  );
}

function AuditTab({ log }: { log: Resource<AskAuditRow[]> }) {
  return (
    <SettingsSection
      title="Recent questions"
      description="Visible to owners and admins. Answers stay private to the asker."
    >
      <StatusLine error={log.error} />
      {log.loading && <Spinner>Loading…</Spinner>}
      {log.data?.length === 0 && <GhostRows rows={2} className="mt-6" />}
      {log.data
        ?.slice(0, SHOWN_QUESTIONS)
        .map(({ id, question, userName, userId, createdAt, citationCount, latencyMs, outcome }) => (
          <div key={id} className={ROW_BASE}>
            <div className="min-w-0 flex-1">
              <p title={question} className="truncate text-ink">
                {question}
              </p>
              <p className="truncate text-sm text-muted tabular-nums">
                {userName || userId} · {timeAgo(createdAt)} · {citationCount} citations
                {latencyMs ? ` · ${formatLatency(latencyMs)}` : ''}
              </p>
            </div>
            <OutcomeBadge outcome={outcome} />
          </div>
        ))}
    </SettingsSection>
  );
}
