// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import type { ComponentProps } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type IntegrationCatalogItem, staticCatalogPublic } from '../../../common/integration-catalog';
import * as calls from '../../api/integrations';
import { platformConfig } from '../../api/platform';
import { WorkspaceHub } from './workspace-hub';

vi.mock('../../api/platform', () => ({
  desktop: { auth: { onChange: vi.fn() } },
  platformConfig: { openExternal: vi.fn() },
  apiUrl: (path: string) => path,
}));
vi.mock('../../api/integrations');
vi.mock('../../state/use-workspace-socket');
vi.mock('../../api/rooms', () => ({ fetchRooms: async () => [{ id: 'r1', name: 'Incident' }] }));

const api = vi.mocked(calls);
const APP: IntegrationCatalogItem = {
  id: 'desk',
  name: 'Desk',
  tagline: 'Tickets',
  category: 'support',
  tokenLabel: 'Desk key',
};
const CONNECTION = { id: 'c1', provider: 'linear', scope: 'personal', label: 'Linear', tools: [], health: 'healthy' };

function offer(catalog: IntegrationCatalogItem[], oauth: boolean): void {
  const pagination = { page: 0, pageSize: 25, total: catalog.length, totalPages: 1 };
  api.fetchCatalog.mockResolvedValue({ connect: { oauth }, catalog, pagination, categories: [] });
}

beforeEach(() => {
  vi.resetAllMocks();
  offer(staticCatalogPublic(), false);
  api.fetchConnections.mockResolvedValue({ org: [], personal: [], teammates: [CONNECTION as never] });
  api.fetchLeases.mockResolvedValue([]);
  api.fetchPolicy.mockResolvedValue({ allowLeasing: true } as never);
  api.fetchBundle.mockResolvedValue({ bundle: [], preamble: [] });
  api.createConnection.mockResolvedValue(CONNECTION as never);
  api.updateConnection.mockResolvedValue(CONNECTION as never);
});
afterEach(() => {
  cleanup();
  vi.unstubAllEnvs();
});

/** The stand-ins answer at once, so after this the screen shows all that follows from the step. */
const settled = (step: () => unknown) => act(async () => void step());

async function show(props: Partial<ComponentProps<typeof WorkspaceHub>> = {}) {
  const onSelectTab = vi.fn();
  const given = { orgId: 'o', userId: 'u', canManage: true, returnError: '', onSelectTab };
  await settled(() => render(<WorkspaceHub tab="marketplace" {...given} {...props} />));
  return onSelectTab;
}
const button = (name: string | RegExp) => screen.getByRole<HTMLButtonElement>('button', { name });
const press = (name: string | RegExp) => settled(() => fireEvent.click(button(name)));
const type = (label: string, value: string) =>
  settled(() => fireEvent.change(screen.getByLabelText(label), { target: { value } }));

test('the managed way opens the browser and waits', async () => {
  offer([APP], true);
  api.startComposioIntegrationOAuth.mockResolvedValue({ url: 'https://sign-in.example' });
  await show();
  await press(/^Desk/);
  await press('Connect');
  expect(platformConfig.openExternal).toHaveBeenCalledWith('https://sign-in.example');
  expect(button('Redirecting…').disabled).toBe(true);
});

test('the fields that a service asks for are all needed and sent as typed; without them one token is', async () => {
  offer([{ ...APP, composioManagedOAuth: false }], true);
  const fields = ['Site', 'Key'].map((label) => ({ name: label.toLowerCase(), label }));
  api.fetchComposioConnectFields.mockResolvedValueOnce({ fields }).mockRejectedValueOnce(new Error('No'));
  const onSelectTab = await show();
  await press(/^Desk/);
  await type('Site', ' a ');
  await type('Key', ' ');
  expect(button('Connect & test').disabled).toBe(true);
  await type('Key', 'k');
  await press('Connect & test');
  expect(onSelectTab).toHaveBeenCalledWith('connected');
  expect(api.createConnection).toHaveBeenCalledWith('o', {
    provider: 'desk',
    scope: 'personal',
    credentials: { site: ' a ', key: 'k' },
  });
  expect(screen.queryByRole('dialog')).toBeNull();
  await press(/^Desk/);
  screen.getByLabelText('Desk key');
});

test('an app that wants OAuth takes a token only for another address; a failed test is said', async () => {
  api.createConnection.mockResolvedValue({ ...CONNECTION, health: 'error', lastError: 'It is down.' } as never);
  await show();
  await press(/^Sentry/);
  screen.getByText(/Sentry-Bearer \{token\}/);
  await press(/^Advanced/);
  await type('MCP URL', ' https://mcp.sentry.dev/mcp// ');
  screen.getByText('OAuth required for Sentry');
  await type('MCP URL', 'https://bridge.example/mcp');
  await type('Sentry account', 't');
  await type('Token expires', '2030-01-02');
  await press('Connect & test');
  screen.getByText('Connected, but the health check failed: It is down. You can fix the token from Connected.');
  expect(api.createConnection.mock.calls[0]![1]).toMatchObject({
    mcpUrl: 'https://bridge.example/mcp',
    expiresAt: Date.UTC(2030, 0, 2),
  });
});

test('hosted actions are asked for once and cut at 40; a member’s custom row doesn’t claim a connection', async () => {
  offer([{ ...APP, instantSupported: true }], true);
  api.fetchInstantTools.mockResolvedValue({
    tools: Array.from({ length: 55 }, (_, n) => ({ slug: `a${n}`, write: n === 0 })),
  });
  await show({ canManage: false });
  for (const name of ['Hosted actions and prices', 'Hide hosted actions', 'Hosted actions and prices'])
    await press(name);
  screen.getByText('Price not published · write');
  expect([screen.getAllByRole('listitem').length, api.fetchInstantTools.mock.calls.length]).toEqual([40, 1]);
  expect(button(/^Custom MCP/).textContent).not.toContain('Connected');
});

test('a row says what agents may do with it; a wrong address is corrected there, with a key of one’s own', async () => {
  const tools = [{ name: 'delete_file', write: true }];
  const team = { ...CONNECTION, scope: 'org', userId: 'other', tokenHint: '…6789', tools, teamAccess: 'read_write' };
  const org = [{ ...team, health: 'error', mcpUrl: 'https://files.example/wrong', refusal: 'It is off.' } as never];
  api.fetchConnections.mockResolvedValue({ org, personal: [], teammates: [] });
  await show({ tab: 'connected' });
  screen.getByText('No agent can use it: It is off.');
  await press('Tools');
  expect(screen.getByText('linear__delete_file').closest('.line-through')).toBeNull();
  await type('MCP URL', 'https://files.example/mcp');
  expect(button('Save').disabled).toBe(true);
  await type('Key for this address', 'own');
  await press('Save');
  expect(api.updateConnection).toHaveBeenCalledWith('o', 'c1', { mcpUrl: 'https://files.example/mcp', token: 'own' });
});

test.each([
  ['beside the address, which isn’t sent along', 'https://files.example/mcp'],
  ['of an app at its usual address, which isn’t shown', undefined],
])('a refused key is replaced without opening the tools: %s', async (_where, mcpUrl) => {
  const personal = [{ ...CONNECTION, health: 'error', mcpUrl } as never];
  api.fetchConnections.mockResolvedValue({ org: [], personal, teammates: [] });
  await show({ tab: 'connected' });
  expect(button('Save').disabled).toBe(true);
  await type('Rotate token', 'new');
  await press('Save');
  expect(api.updateConnection).toHaveBeenCalledWith('o', 'c1', { token: 'new' });
});

test('an expiry is shown as the day that was chosen, also in the west', async () => {
  vi.stubEnv('TZ', 'America/Los_Angeles');
  const personal = [{ ...CONNECTION, expiresAt: Date.UTC(2030, 0, 2) } as never];
  api.fetchConnections.mockResolvedValue({ org: [], personal, teammates: [] });
  await show({ tab: 'connected' });
  screen.getByText(new RegExp(`expires ${new Date(2030, 0, 2).toLocaleDateString()}$`));
});

test('a refused request says why inside its dialog, and keeps what was typed', async () => {
  api.requestLease.mockRejectedValue(new Error('No such room.'));
  await show({ tab: 'access' });
  await press('Request');
  screen.getByRole('option', { name: 'Only in “Incident”' });
  await type('Where it holds', 'r1');
  await press('Send request');
  within(screen.getByRole('dialog')).getByText('No such room.');
  expect(api.requestLease).toHaveBeenCalledWith('o', { connectionId: 'c1', reason: '', roomId: 'r1' });
  expect(screen.getByLabelText<HTMLSelectElement>('Where it holds').value).toBe('r1');
});

test('an audit that fails to load doesn’t pass for an empty one', async () => {
  api.fetchIntegrationAudit.mockRejectedValue(new Error('The disk is gone.'));
  await show({ tab: 'audit' });
  screen.getByText('The disk is gone.');
  expect(screen.queryByText('No tool calls')).toBeNull();
});

test('the lease duration is saved where somebody typed one, and not in passing', async () => {
  const policy = { leaseTtlMinutes: 60, toolAllowlist: [], blockedTools: [], customMcpHosts: [] };
  api.fetchPolicy.mockResolvedValue(policy as never);
  api.savePolicy.mockResolvedValue({ ...policy, leaseTtlMinutes: 90 } as never);
  await show({ tab: 'policy' });
  const leave = () => settled(() => fireEvent.blur(screen.getByLabelText('Lease duration')));
  await leave();
  expect(api.savePolicy).not.toHaveBeenCalled();
  await type('Lease duration', '90');
  await leave();
  await leave();
  expect(api.savePolicy.mock.calls).toEqual([['o', { leaseTtlMinutes: 90 }]]);
});

test('a server that always holds automations offers no switch for it', async () => {
  const policy = { toolAllowlist: [], blockedTools: [], customMcpHosts: [] };
  for (const [known, switches] of [
    [{}, 0],
    [{ holdsAutomations: false }, 1],
  ] as const) {
    api.fetchPolicy.mockResolvedValue({ ...policy, ...known } as never);
    await show({ tab: 'policy' });
    expect(screen.queryAllByLabelText('Approval for automations')).toHaveLength(switches);
    cleanup();
  }
});

test('the second half of a double click lends no other connection', async () => {
  const lease = { provider: 'linear', ownerUserId: 'u', requesterName: 'Ada', status: 'pending', ttlMinutes: 60 };
  api.fetchLeases.mockResolvedValueOnce([{ ...lease, id: 'l1' } as never]);
  api.fetchLeases.mockResolvedValue([{ ...lease, id: 'l2' } as never]);
  api.decideLease.mockResolvedValue(undefined as never);
  await show({ tab: 'access' });
  await settled(() => fireEvent.click(button('Approve'), { detail: 1 }));
  await settled(() => fireEvent.click(button('Approve'), { detail: 2 }));
  expect(api.decideLease.mock.calls).toEqual([['o', 'l1', true]]);
});
