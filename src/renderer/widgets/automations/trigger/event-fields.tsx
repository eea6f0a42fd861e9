import { useEffect, useEffectEvent } from 'react';
import type { TriggerType } from '../../../../common/automations';
import type { JsonRecord } from '../../../../common/json-record';
import { fetchConnections, fetchTriggerTypes } from '../../../api/integrations';
import { Banner } from '../../../kit/banner';
import { ButtonLink } from '../../../kit/button-link';
import { ChoiceField } from '../../../kit/choice';
import { Disclosure } from '../../../kit/disclosure';
import { InputField } from '../../../kit/input-field';
import { LoadError } from '../../../kit/load-error';
import { StatusLine } from '../../../kit/settings/status-line';
import { useResource } from '../../../lib/resource';
import { ProviderLogo } from '../../logos/provider-logo';
import { FilterEditor } from './filter-editor';
import { SchemaFields } from './schema-fields';
import { SettingsJsonField } from './settings-json-field';
import type { DraftProps } from './trigger-draft';

interface Props extends DraftProps {
  orgId?: string;
  onSamplePayload?: (sample: unknown) => void;
}

async function listConnections(orgId: string) {
  const { org, personal } = await fetchConnections(orgId);
  return [...org, ...personal.filter(({ id }) => !org.some((shared) => shared.id === id))];
}

/** Which event of which connection starts a run. */
export function EventFields({ draft, update, orgId, onSamplePayload }: Props) {
  const { connectionId } = draft;
  const connections = useResource(orgId ?? null, listConnections);
  const types = useResource(orgId && connectionId ? `${orgId} ${connectionId}` : null, () =>
    fetchTriggerTypes(orgId!, connectionId),
  );
  const type = types.data?.find(({ slug }) => slug === draft.triggerSlug);

  const firstId = connections.data?.[0]?.id;
  const preselect = useEffectEvent((id: string) => connectionId || update({ connectionId: id }));
  useEffect(() => {
    if (firstId) preselect(firstId);
  }, [firstId]);

  const report = useEffectEvent((sample: unknown) => onSamplePayload?.(sample));
  useEffect(() => {
    report(type?.payload ?? null);
    return () => report(null);
  }, [type]);

  if (!orgId) {
    return (
      <p className="text-ui text-muted">
        Event triggers use team integrations. Switch to a team workspace in the sidebar.
      </p>
    );
  }
  if (connections.error) return <LoadError message={connections.error} onRetry={connections.reload} />;
  const open = (
    <ButtonLink size="sm" href="/integrations">
      Open integrations
    </ButtonLink>
  );
  if (connections.data?.length === 0) {
    return (
      <Banner tone="info" action={open}>
        Connect an integration first.
      </Banner>
    );
  }

  const connection = connections.data?.find(({ id }) => id === connectionId);
  const setConfig = (config: JsonRecord) => update({ config, configText: null });
  return (
    <div className="flex flex-col gap-3">
      <div className="grid gap-3 @lg:grid-cols-2">
        <ChoiceField
          label="Integration"
          value={connectionId}
          empty={connections.data ? 'A connection that isn’t listed for you' : 'Loading…'}
          options={(connections.data ?? []).map(({ id, label, provider }) => [
            id,
            `${label || provider} · ${provider}`,
          ])}
          onChange={(id) => update({ connectionId: id, triggerSlug: '', config: {}, configText: null })}
        />
        <EventTypeField draft={draft} update={update} types={types.error ? [] : types.data} />
      </div>
      <StatusLine error={types.error} />
      {types.error && (
        <Banner tone="info" action={open}>
          Events come from GitHub, Linear and Sentry, once they are connected under Integrations.
        </Banner>
      )}
      {type?.description && (
        <p className="flex items-center gap-2.5 rounded-md bg-sunken px-3 py-2 text-ui text-secondary">
          {connection && <ProviderLogo id={connection.provider} size={18} />}
          {type.description}
        </p>
      )}
      {type && <SchemaFields schema={type.config} value={draft.config} onChange={setConfig} />}
      <Disclosure label="Filters and advanced settings">
        <AdvancedFields draft={draft} update={update} />
      </Disclosure>
    </div>
  );
}

/** A list where there is one that holds the event; else its name is typed. */
function EventTypeField({ draft: { triggerSlug }, update, types }: DraftProps & { types: TriggerType[] | null }) {
  const isListed = types?.some(({ slug }) => !triggerSlug || slug === triggerSlug) ?? true;
  if (!isListed) {
    return (
      <InputField
        label="Event"
        className="font-mono text-sm"
        placeholder="GMAIL_NEW_GMAIL_MESSAGE"
        spellCheck={false}
        value={triggerSlug}
        onChange={(typed) => update({ triggerSlug: typed })}
      />
    );
  }
  return (
    <ChoiceField
      label="Event"
      value={triggerSlug}
      empty="Loading events…"
      options={types ? [['', 'Choose an event'], ...types.map(({ slug, name }) => [slug, name] as const)] : []}
      onChange={(slug) => update({ triggerSlug: slug, config: {}, configText: null })}
    />
  );
}

function AdvancedFields({ draft, update }: DraftProps) {
  return (
    <div className="ml-1.5 flex flex-col gap-3 border-l border-line pl-3.5">
      <FilterEditor
        label="Only run when all of these match"
        rows={draft.allRows}
        onChange={(allRows) => update({ allRows })}
      />
      <FilterEditor label="…and any of these match" rows={draft.anyRows} onChange={(anyRows) => update({ anyRows })} />
      <InputField
        label="Concurrency key (optional)"
        placeholder="thread-{{threadId}}"
        spellCheck={false}
        value={draft.concurrencyKey}
        onChange={(concurrencyKey) => update({ concurrencyKey })}
      />
      <SettingsJsonField draft={draft} update={update} />
    </div>
  );
}
