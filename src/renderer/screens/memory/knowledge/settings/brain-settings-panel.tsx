import type { BrainOptions, BrainSettings, BrainUsage } from '../../../../../common/memory';
import { fetchBrainSettings, saveBrainSettings } from '../../../../api/memories';
import { Banner } from '../../../../kit/banner';
import { LoadError } from '../../../../kit/load-error';
import { Skeleton } from '../../../../kit/skeleton';
import { useResource } from '../../../../lib/resource';
import { useActions } from '../../../../lib/use-action';
import { OptionGroups } from './option-groups';
import { ConnectionGroup, DataGroup, type SettingsAction, WebhooksGroup } from './service-groups';

interface Props {
  orgId: string;
  canManage: boolean;
  usage?: BrainUsage;
  onChanged?: (settings: BrainSettings) => void;
}

/** How the workspace's memory works. Owners and admins change it; everybody else reads it. */
export function BrainSettingsPanel({ orgId, canManage, usage, onChanged }: Props) {
  const { data, error, reload, update } = useResource(orgId, fetchBrainSettings);
  const { run, pending, error: failure, notice } = useActions<SettingsAction>();
  if (error) return <LoadError message={error} onRetry={reload} />;
  if (!data) return <Skeleton className="h-60 rounded-lg" />;

  const { settings } = data;
  const onStored = (stored: BrainSettings) => {
    update((held) => held && { ...held, settings: stored });
    onChanged?.(stored);
  };
  const patch = (change: Partial<BrainOptions>) =>
    run('save', 'Failed', () => saveBrainSettings(orgId, change).then(onStored));
  const shared = { orgId, settings, canManage, run, pending };
  return (
    <div className="flex flex-col gap-4">
      {!canManage && (
        <Banner tone="info">Only team owners and admins can change knowledge settings. You can view them here.</Banner>
      )}
      {(failure || notice) && (
        // It stays in view: most buttons are further down.
        <div className="sticky top-2 z-10 rounded-md bg-page">
          <Banner tone={failure ? 'danger' : 'success'}>{failure || notice}</Banner>
        </div>
      )}
      <ConnectionGroup {...shared} onStored={onStored} />
      <OptionGroups settings={settings} canManage={canManage} saving={pending.includes('save')} patch={patch} />
      {canManage && <WebhooksGroup {...shared} webhookUrl={data.webhookUrl} hadToken={data.serviceTokenConfigured} />}
      <DataGroup {...shared} usage={usage} />
    </div>
  );
}
