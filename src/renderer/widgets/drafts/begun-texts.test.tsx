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
const { writeSelectedWorkspace } = await import('../../api/workspace-scope');
const { newPlace } = await import('../../state/drafts');
const { SessionComposeModal } = await import('../../screens/dashboard/session-compose-modal');
const { IssueComposeModal } = await import('../../screens/issues/compose/issue-compose-modal');
const { IssueImportLinearModal } = await import('../../screens/issues/linear-import/issue-import-linear-modal');
const { SwarmComposeModal } = await import('../../screens/swarms/compose/swarm-compose-modal');
const { AddMachineDialog } = await import('../../screens/machines/add/add-machine-dialog');
const { AutomationCreateForm } = await import('../../screens/automations/create/automation-create-form');
const { AutomationSettingsPanel } = await import('../../screens/automations/detail/settings-panel');
const { SkillEditor } = await import('../../screens/skills/editor/skill-editor');
const { EventNotificationRuleForm } = await import('../../screens/integrations/notifications/rule-form');
const { PolicyPanel } = await import('../../screens/integrations/policy-panel');
const { TeamProfileCard } = await import('../../screens/settings/team/team-profile-card');
const { DocEditor } = await import('../docs/doc-editor');
const { MemoryEditor } = await import('../memory/memory-editor');

const no = () => {};
const never = () => new Promise<never>(no);
const noList = { data: [], loading: false, error: '', reload: never } as never;

beforeEach(() => vi.stubGlobal('fetch', never));
afterEach(cleanup);

const show = (form: ReactNode) =>
  render(<TabNavContext value={{ tabId: 'tab', search: '' } as never}>{form}</TabNavContext>);
const field = (label: string) => screen.getAllByLabelText<HTMLInputElement>(label, { exact: true })[0]!;

const NEW: Record<string, [label: string, form: (workspace: string) => ReactNode, lead?: string]> = {
  session: ['Session name', (id) => <SessionComposeModal startingWorkspace={id} workspaceName="" onClose={no} />],
  issue: ['Issue title', (id) => <IssueComposeModal orgId={id} workspaceName="" onClose={no} onCreated={no} />],
  'Linear import': [
    'Identifiers or URLs',
    (id) => <IssueImportLinearModal orgId={id} workspaceName="" onClose={no} onImported={no} />,
  ],
  swarm: ['Goal', (id) => <SwarmComposeModal orgId={id} workspaceName="" onClose={no} onCreated={no} />],
  machine: [
    'Name',
    (id) => <AddMachineDialog orgId={id} orgName={null} canAddTeam onClose={no} onChanged={no} />,
    'Your server or VM',
  ],
  automation: ['Name', (id) => <AutomationCreateForm scope={id} orgId={id} onCancel={no} onCreated={no} />],
  skill: ['Skill name', (id) => <SkillEditor org={id} />],
  rule: ['Name', (id) => <EventNotificationRuleForm orgId={id} rooms={noList} onClose={no} onChanged={no} />],
  doc: ['Title', (id) => <DocEditor orgId={id} onSaved={no} onCancel={no} />],
  memory: [
    'Title',
    (id) => (
      <MemoryEditor
        open
        place={`${newPlace('memory', id)}:`}
        onClose={no}
        create={never}
        update={never}
        show={no}
        load={never}
        scopes={[]}
        canManage
      />
    ),
  ],
};

test.each(Object.entries(NEW))(
  'a new %s that was begun and cancelled is found in its workspace, and in no other',
  (_, [label, form, lead]) => {
    const open = (workspace: string) => {
      cleanup();
      writeSelectedWorkspace(workspace);
      show(form(workspace));
      if (lead) fireEvent.click(screen.getByRole('button', { name: new RegExp(lead) }));
      return field(label).value;
    };
    /** Where another window finds it, and the next start. */
    const stored = () => {
      window.dispatchEvent(new Event('blur'));
      return JSON.stringify({ ...localStorage });
    };
    const write = (value: string) => fireEvent.change(field(label), { target: { value } });
    expect(open('pers_1')).toBe('');
    write('Private');
    expect(open('team')).toBe('');
    write('Ours');
    expect([open('personal'), open('team')]).toEqual(['Private', 'Ours']);
    expect(stored()).toContain('Ours');
    // Nothing is left of one that was begun and given up.
    write('');
    expect([open('team'), open('pers_1')]).toEqual(['', 'Private']);
    expect(stored()).not.toContain(':new:team');
  },
);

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
