// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { IntegrationPolicy } from '../../../common/integrations';
import type { Org } from '../../../common/workspaces';
import { snapshot } from '../../testing/automation-records';
import { installDesktop } from '../../testing/desktop';

installDesktop();
vi.mock('../../state/auth', () => ({ useAuth: () => ({ user: { id: 'mia' }, isSignedIn: true }) }));
const { TabNavContext } = await import('../../api/tab-nav');
const { AutomationSettingsPanel } = await import('../../screens/automations/detail/settings-panel');
const { PolicyPanel } = await import('../../screens/integrations/policy-panel');
const { TeamProfileCard } = await import('../../screens/settings/team/team-profile-card');

const no = () => {};
const never = () => new Promise<never>(no);

beforeEach(() => vi.stubGlobal('fetch', never));
afterEach(cleanup);

const show = (form: ReactNode) =>
  render(<TabNavContext value={{ tabId: 'tab', search: '' } as never}>{form}</TabNavContext>);
const field = (label: string) => screen.getAllByLabelText<HTMLInputElement>(label, { exact: true })[0]!;

const policy = { toolAllowlist: [], blockedTools: ['delete_all'], customMcpHosts: [] } as never as IntegrationPolicy;
const org = { id: 'team', name: 'Acme', allowedDomains: [] } as never as Org;
const actions = { pending: [], statusAt: () => ({ error: '', notice: '' }) } as never;
const controls = { isBusy: () => false } as never;

const STORED: Record<string, [label: string, stored: string, form: (canManage: boolean) => ReactNode]> = {
  policy: [
    'Blocked tools',
    'delete_all',
    (canManage) => <PolicyPanel orgId="team" policy={policy} canManage={canManage} onSaved={no} />,
  ],
  team: [
    'Workspace name',
    'Acme',
    (canManage) => (
      <TeamProfileCard
        {...({ org, canManage, action: actions, setOrg: no } as never as Parameters<typeof TeamProfileCard>[0])}
      />
    ),
  ],
  automation: [
    'Name',
    'Triage',
    (canManage) => <AutomationSettingsPanel snapshot={{ ...snapshot(), canManage }} controls={controls} />,
  ],
};

test.each(Object.entries(STORED))(
  'whoever may not change the %s any more sees what is in force, and their own text apart from it',
  (_, [label, stored, form]) => {
    show(form(true));
    fireEvent.change(field(label), { target: { value: 'Mine' } });
    cleanup();
    show(form(false));
    expect(field(label).value).toBe(stored);
    expect(screen.getByRole('region', { name: 'What you wrote' }).textContent).toContain('Mine');
    cleanup();
    show(form(true));
    expect(field(label).value).toBe('Mine');
  },
);
