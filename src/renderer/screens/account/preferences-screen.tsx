import { Bell, Cpu, type LucideIcon, Power, RefreshCw } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import type { DesktopSettings } from '../../../common/desktop';
import { desktop, IS_MAC } from '../../api/platform';
import { Button } from '../../kit/button';
import { LoadError } from '../../kit/load-error';
import { SettingsCard } from '../../kit/settings/settings-card';
import { SettingsRow } from '../../kit/settings/settings-row';
import { StatusLine } from '../../kit/settings/status-line';
import { Switch } from '../../kit/switch';
import { failureText, useResource } from '../../lib/resource';
import { Link } from '../../navigation/router';
import { toolNames } from '../../widgets/machines/agent-backends';
import { AccountPage } from './account-page';

type Setting = keyof DesktopSettings;

/** The host's settings, with the switches that were pressed shown at once until the host has answered. */
function useDesktopSettings() {
  const stored = useResource('settings', async () => (await desktop.bootstrap()).settings);
  const [pending, setPending] = useState<Partial<DesktopSettings>[]>([]);
  const [refusal, setRefusal] = useState<{ setting: Setting; error: string } | null>(null);
  const { update } = stored;
  useEffect(() => desktop.settings.onChange((pushed) => update(() => pushed)), [update]);

  const change = async (setting: Setting, value: boolean) => {
    const patch = { [setting]: value };
    setPending((patches) => [...patches, patch]);
    setRefusal(null);
    try {
      const answer = await desktop.settings.update(patch);
      update(() => answer);
    } catch (failure) {
      setRefusal({ setting, error: failureText(failure) });
    }
    setPending((patches) => patches.filter((other) => other !== patch));
  };

  const settings: DesktopSettings | null = stored.data && Object.assign({}, stored.data, ...pending);
  return { stored, settings, refusal, change };
}

/** How the app behaves on this computer. */
export function PreferencesScreen() {
  const { stored, settings, refusal, change } = useDesktopSettings();

  const row = (setting: Setting, label: string, detail: string) => (
    <SettingsRow
      title={label}
      description={detail}
      below={refusal?.setting === setting && <StatusLine error={refusal.error} />}
    >
      <Switch
        label={label}
        checked={settings?.[setting] ?? false}
        disabled={!settings}
        onChange={(value) => void change(setting, value)}
      />
    </SettingsRow>
  );

  return (
    <AccountPage
      label="Nuvra for desktop"
      title="Preferences"
      description={
        <>
          How the app behaves on this computer. Team and workspace options live in{' '}
          <Link href="/settings" className="text-accent-text hover:underline">
            Settings
          </Link>
          .
        </>
      }
    >
      {!settings && stored.error && <LoadError message={stored.error} onRetry={stored.reload} />}
      <Section
        icon={Bell}
        title="Notifications"
        hint={
          settings?.runInBackground === false
            ? 'Shown while a window is open.'
            : 'Shown even when every window is closed.'
        }
      >
        {row('notifyApprovals', 'Approvals', 'An agent is waiting for you to approve a tool.')}
        {row('notifyReviews', 'Review requests', 'Someone flagged a session for your review.')}
        {row('notifyRuns', 'Agent runs', 'A run you started finished or hit an error.')}
      </Section>
      <Section icon={Power} title="Startup and background">
        {row('openAtLogin', 'Open at login', 'Start Nuvra when you sign in to this computer.')}
        {row(
          'runInBackground',
          IS_MAC ? 'Keep running in the menu bar' : 'Keep running in the system tray',
          'Closing the last window keeps notifications and local agents going.',
        )}
      </Section>
      <Section icon={Cpu} title="Local agents">
        {row('localAgentsEnabled', 'Run agents on this computer', `Serve Local sessions with ${toolNames('or')}.`)}
      </Section>
      <Section icon={RefreshCw} title="Updates">
        <SettingsRow
          title={`Version ${desktop.launch.version}`}
          description={
            desktop.launch.hasUpdates ? 'Nuvra updates itself in the background.' : 'This build doesn’t update itself.'
          }
        >
          <Button onClick={() => void desktop.updates.check()}>Check now</Button>
        </SettingsRow>
      </Section>
    </AccountPage>
  );
}

interface SectionProps {
  icon: LucideIcon;
  title: string;
  hint?: string;
  children: ReactNode;
}

function Section({ icon: Icon, title, hint, children }: SectionProps) {
  return (
    <SettingsCard
      title={
        <span className="flex items-center gap-2">
          <Icon size={16} className="text-muted" />
          {title}
        </span>
      }
      action={hint && <span className="text-sm leading-5 text-muted">{hint}</span>}
    >
      {children}
    </SettingsCard>
  );
}
