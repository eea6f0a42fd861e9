import { Database, KeyRound, Webhook } from 'lucide-react';
import { useState } from 'react';
import type { BrainSettings, BrainUsage } from '../../../../../common/memory';
import {
  clearSupermemoryKey,
  downloadBrainExport,
  migrateLegacyMemory,
  rotateServiceToken,
  setSupermemoryKey,
  testSupermemory,
} from '../../../../api/memories';
import { Button } from '../../../../kit/button';
import { Form } from '../../../../kit/form';
import { Input } from '../../../../kit/input';
import { StatusPill } from '../../../../kit/settings/status-pill';
import type { Actions } from '../../../../lib/use-action';
import { Group, NeedsOwnKey, Row } from './group';

export type SettingsAction = 'save' | 'test' | 'key' | 'token' | 'copy' | 'export' | 'migrate';

interface Props extends Pick<Actions<SettingsAction>, 'run' | 'pending'> {
  orgId: string;
  settings: BrainSettings;
  canManage: boolean;
}

function connectionStatus({ supermemoryConfigured, keySource, keyHint }: BrainSettings): string {
  if (!supermemoryConfigured) return 'Not connected — memory surfaces are read-only until a key is added.';
  return keySource === 'org' ? `Team key ${keyHint}` : 'No key: this server keeps the memories itself.';
}

export function ConnectionGroup(props: Props & { onStored: (settings: BrainSettings) => void }) {
  const { orgId, settings, canManage, run, pending, onStored } = props;
  const [key, setKey] = useState('');
  const isConnected = settings.supermemoryConfigured;
  const test = async () => {
    const { ok, error } = await testSupermemory(orgId);
    if (!ok) throw new Error(error || 'Connection failed');
    return settings.keySource === 'org' ? 'Supermemory responded' : 'This server keeps the memories';
  };
  const saveKey = async () => {
    onStored(await setSupermemoryKey(orgId, key.trim()));
    setKey('');
    return 'Key saved and verified';
  };
  return (
    <Group
      icon={KeyRound}
      title="Supermemory connection"
      description={
        settings.keySource === 'org'
          ? 'Every memory in this team is stored in Supermemory under plove:org:… container tags.'
          : 'With a key of your own, the memories of this team are stored in Supermemory.'
      }
    >
      <Row title="Status" description={connectionStatus(settings)}>
        <StatusPill dot tone={isConnected ? 'success' : 'danger'}>
          {isConnected ? 'Connected' : 'Disconnected'}
        </StatusPill>
        <Button
          size="sm"
          disabled={!isConnected}
          busy={pending.includes('test')}
          onClick={() => run('test', 'Failed', test)}
        >
          Test
        </Button>
      </Row>
      {canManage && (
        <Row
          title="Team API key (BYOK)"
          description="Overrides the Nuvra-managed project. Encrypted at rest like other team keys."
        >
          <Form className="flex items-center gap-2" onSubmit={() => run('key', 'Failed', saveKey)}>
            <Input
              type="password"
              autoComplete="off"
              aria-label="Team API key"
              placeholder="sm_…"
              value={key}
              onChange={({ target }) => setKey(target.value)}
              className="h-7 w-36 @3xl:w-52"
            />
            <Button type="submit" size="sm" variant="primary" disabled={!key.trim() || pending.includes('key')}>
              Save
            </Button>
          </Form>
          {settings.keySource === 'org' && (
            <Button
              size="sm"
              variant="danger"
              onClick={() => run('key', 'Failed', () => clearSupermemoryKey(orgId).then(onStored))}
            >
              Remove
            </Button>
          )}
        </Row>
      )}
    </Group>
  );
}

export function WebhooksGroup(props: Props & { webhookUrl?: string; hadToken: boolean }) {
  const { orgId, settings, run, pending, webhookUrl, hadToken } = props;
  const [token, setToken] = useState('');
  const copy = (url: string) => navigator.clipboard.writeText(url).then(() => 'Webhook URL copied');
  const rotate = async () => {
    setToken(await rotateServiceToken(orgId));
    return "Copy the token now — it won't be shown again";
  };
  return (
    <Group
      icon={Webhook}
      title="Webhooks & API"
      description="Keep the memory index fresh and let tools add workspace memory."
    >
      <Row
        title="Supermemory webhook"
        description={
          <>
            Point ingest-complete events here to bump the memory epoch instantly (Nuvra also polls every 30s).
            {settings.keySource !== 'org' && <NeedsOwnKey />}
          </>
        }
      >
        {webhookUrl && (
          <Button size="sm" onClick={() => run('copy', 'Failed', () => copy(webhookUrl))}>
            Copy URL
          </Button>
        )}
      </Row>
      <Row
        title="Service token"
        description={
          token ? (
            <code className="font-mono break-all text-ink select-all">{token}</code>
          ) : (
            'POST /api/brain/public/:orgId/documents with x-plove-service-token. New documents arrive as proposals unless status=active.'
          )
        }
      >
        <Button size="sm" busy={pending.includes('token')} onClick={() => run('token', 'Failed', rotate)}>
          {token || hadToken ? 'Rotate token' : 'Create token'}
        </Button>
      </Row>
    </Group>
  );
}

export function DataGroup({ orgId, settings, canManage, run, pending, usage }: Props & { usage?: BrainUsage }) {
  const operations = Object.entries(usage?.operations ?? {}).map(([name, count]) => `${name} ${count}`);
  const migrate = async () => {
    const { memories, rooms } = await migrateLegacyMemory(orgId);
    return `Imported ${memories} memories from ${rooms} rooms`;
  };
  return (
    <Group icon={Database} title="Data & usage" description="Export, migrate, and meter this team's memory.">
      {usage && (
        <Row
          title={`Supermemory operations · ${usage.month}`}
          description={operations.join(' · ') || 'No operations yet this month'}
        >
          <span className="text-2xl font-medium text-ink tabular-nums">{usage.total}</span>
        </Row>
      )}
      {canManage && (
        <>
          <Row
            title="Export"
            description="Supermemory documents for every Nuvra tag plus the Nuvra index, receipts, and audit."
          >
            <Button
              size="sm"
              busy={pending.includes('export')}
              onClick={() => run('export', 'Failed', () => downloadBrainExport(orgId))}
            >
              Export JSON
            </Button>
          </Row>
          <Row
            title="Import legacy room memory"
            description="One-time move of old SQL room memory into Supermemory room tags."
          >
            <Button
              size="sm"
              disabled={!settings.supermemoryConfigured}
              busy={pending.includes('migrate')}
              onClick={() => run('migrate', 'Failed', migrate)}
            >
              Import
            </Button>
          </Row>
        </>
      )}
    </Group>
  );
}
