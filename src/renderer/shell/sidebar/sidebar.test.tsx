// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { installDesktop } from '../../testing/desktop';

const listRooms = vi.fn(async (scope: string) => [{ id: 'r1', orgId: scope, orgName: 'Acme' }]);
installDesktop({ offline: { listRooms } });
Element.prototype.scrollIntoView = () => {};
window.matchMedia = () => ({ matches: false, addEventListener() {}, removeEventListener() {} }) as never;

const server = vi.hoisted(() => ({ fetchOrgs: vi.fn(), fetchRooms: vi.fn() }));
vi.mock('../../api/orgs', () => server);
vi.mock('../../api/rooms', () => server);
vi.mock('../../state/notifications', () => ({
  startNotifications: () => () => {},
  useNotifications: () => ({ items: [], unread: 0 }),
}));
vi.mock('../../state/auth', () => ({
  useAuth: () => ({ user: { id: 'me', name: 'Owner', email: 'owner@example.com' } }),
}));

const { Refusal } = await import('../../api/request');
const { TabNavContext } = await import('../../api/tab-nav');
const { readSelectedWorkspace, writeSelectedWorkspace } = await import('../../api/workspace-scope');
const { ShellActionsContext } = await import('../../navigation/shell-actions');
const { ThemeProvider } = await import('../../state/theme');
const { Sidebar } = await import('./sidebar');

const personal = { id: 'pers_1', name: 'Personal', isPersonal: true, role: 'owner' };
const acme = { id: 'a', name: 'Acme', isPersonal: false, role: 'member' };

afterEach(cleanup);

function show(path = '/room/r1') {
  const openPage = vi.fn();
  render(
    <ThemeProvider>
      <ShellActionsContext value={{ openPage } as never}>
        <TabNavContext value={{ tabId: 't', pathname: path, search: '' } as never}>
          <Sidebar
            width={240}
            collapsed={false}
            onResize={() => {}}
            onToggle={() => {}}
            activeTabId="t"
            activePathname={path}
            worker={{ state: 'off', activeRuns: [] }}
          />
        </TabNavContext>
      </ShellActionsContext>
    </ThemeProvider>,
  );
  return openPage;
}

test('whoever came by an invite begins in that team, and stays where they went afterwards', async () => {
  server.fetchRooms.mockResolvedValue([]);
  server.fetchOrgs.mockResolvedValue([personal, { ...acme, id: 'own', role: 'owner' }, acme]);
  show();
  await vi.waitFor(() => expect(readSelectedWorkspace()).toBe('a'));
  cleanup();
  writeSelectedWorkspace('personal');
  show();
  await screen.findAllByTitle('owner@example.com');
  expect(readSelectedWorkspace()).toBe('personal');
});

test('a session gives way to the list of the workspace that is chosen, and whoever is put out of that one leaves it', async () => {
  server.fetchOrgs.mockResolvedValueOnce([personal, acme]).mockResolvedValue([personal]);
  server.fetchRooms.mockImplementation(async ({ orgId }) => {
    if (orgId === 'a') throw new Refusal('You’re not a member of that workspace.', 403);
    return [];
  });
  const openPage = show();
  fireEvent.click(screen.getAllByTitle('owner@example.com')[0]!);
  fireEvent.click(await screen.findByRole('menuitemradio', { name: 'Acme' }));

  expect(openPage).toHaveBeenCalledExactlyOnceWith('/dashboard', { mode: 'current' });
  expect(readSelectedWorkspace()).toBe('a');
  await vi.waitFor(() => expect(readSelectedWorkspace()).toBe('personal'));
});

test.each([
  ['/docs/d1', '/artifacts'],
  ['/skills/s1', '/skills'],
  ['/skills/new', undefined],
])('from %s another workspace leads to %s', async (path, list) => {
  server.fetchOrgs.mockResolvedValue([personal, acme]);
  server.fetchRooms.mockResolvedValue([]);
  writeSelectedWorkspace('personal');
  const openPage = show(path);
  fireEvent.click(screen.getAllByTitle('owner@example.com')[0]!);
  fireEvent.click(await screen.findByRole('menuitemradio', { name: 'Acme' }));
  expect(openPage.mock.calls).toEqual(list ? [[list, { mode: 'current' }]] : []);
});

test('without the server a team keeps the name that this computer remembers', async () => {
  server.fetchOrgs.mockReset().mockRejectedValue(new TypeError('Failed to fetch'));
  writeSelectedWorkspace('a');
  show();
  await screen.findByTitle('Acme');
  expect(listRooms).toHaveBeenCalledExactlyOnceWith('a');
});
