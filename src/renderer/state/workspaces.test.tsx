// @vitest-environment jsdom
import { act, cleanup, render, renderHook, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Org } from '../../common/workspaces';
import { installDesktop } from '../testing/desktop';

installDesktop();
const api = vi.hoisted(() => ({ fetchOrgs: vi.fn(), createOrg: vi.fn() }));
vi.mock('../api/orgs', () => api);

const { notifyOrgsChanged, readSelectedWorkspace, writeSelectedWorkspace } = await import('../api/workspace-scope');
const { changeDraft, getDraft, newPlace, NO_TEXT } = await import('./drafts');
const { LeftForWorkspaces } = await import('../widgets/drafts/left-in-list');
const { clearOrgs, reloadOrgs, setOrgs } = await import('./orgs-store');
const { Toasts } = await import('../kit/toast');
const { useWorkspaceScope } = await import('./use-workspace-scope');
const { broadcastScope, registerScopeHandler, scopeHandlerFor } = await import('./scope-handlers');

const org = (id: string, name = id): Org => ({
  id,
  name,
  isPersonal: id.startsWith('pers_'),
  avatarUrl: null,
  allowedDomains: [],
  role: 'member',
  memberCount: 1,
});
const personal = org('pers_1', 'Personal');
const later = <T,>() => {
  let settle!: (value: T) => void;
  const promise = new Promise<T>((resolve) => {
    settle = resolve;
  });
  return { promise, settle };
};

beforeEach(() => {
  localStorage.clear();
  api.fetchOrgs.mockReset().mockResolvedValue([personal, org('a'), org('b')]);
});
afterEach(() => {
  cleanup();
  act(clearOrgs);
});

test('starts with the given workspace, else with the chosen one; every name of the personal one is the same', async () => {
  writeSelectedWorkspace('b');
  const page = (initial?: string) => renderHook(useWorkspaceScope, { initialProps: initial }).result;
  const scopes = [page(), page('a'), page('pers_1'), page('personal')];
  expect(scopes.map(({ current }) => current.scope)).toEqual(['b', 'a', 'personal', 'personal']);
  expect(scopes[2]!.current.sessionCreateHref).toBe('/dashboard?compose=1');

  await act(() => scopes[0]!.current.reloadOrgs());
  expect(scopes.map(({ current }) => current.orgId)).toEqual(['b', 'a', 'pers_1', 'pers_1']);
  expect(scopes[2]!.current.activeOrg).toBe(personal);
  expect(scopes[1]!.current.sessionCreateHref).toBe('/dashboard?compose=1&org=a');
  expect(api.fetchOrgs).toHaveBeenCalledOnce();
});

test('a team that is gone gives way to the personal workspace, one that was just joined does not', async () => {
  writeSelectedWorkspace('a');
  const { result } = renderHook(() => useWorkspaceScope());
  await act(() => result.current.reloadOrgs());

  // Joined elsewhere: chosen before the new list is here, while a load from before still runs.
  const before = later<Org[]>();
  const after = later<Org[]>();
  api.fetchOrgs.mockReturnValueOnce(before.promise).mockReturnValueOnce(after.promise);
  void result.current.reloadOrgs();
  act(notifyOrgsChanged);
  act(() => result.current.selectScope('new'));
  await act(async () => before.settle([personal, org('a')]));
  expect(result.current.scope).toBe('new');
  await act(async () => after.settle([personal, org('a'), org('new')]));
  expect(result.current.activeOrg?.id).toBe('new');

  const begun = (orgId: string) => `:issue:new:${orgId}`;
  changeDraft(begun('new'), NO_TEXT, { text: 'Half an issue' });
  api.fetchOrgs.mockResolvedValueOnce([personal, org('a')]);
  await act(async () => notifyOrgsChanged());
  expect(result.current.scope).toBe('personal');
  expect(getDraft(begun('personal'), NO_TEXT).text).toBe('Half an issue');
  expect(readSelectedWorkspace()).toBe('personal');

  // Also of a team that isn't on view.
  changeDraft(':memory:new:a:', NO_TEXT, { text: 'Half a memory' });
  api.fetchOrgs.mockResolvedValueOnce([personal]);
  await act(async () => notifyOrgsChanged());
  expect(getDraft(':memory:new:personal:', NO_TEXT).text).toBe('Half a memory');
});

test('where a team’s text and a personal one wait, whoever writes goes on in the same one, and finds the other', async () => {
  render(<LeftForWorkspaces kind="issue" />);
  const { result } = renderHook(() => useWorkspaceScope());
  const place = (workspace: string) => newPlace(':issue', workspace);
  const left: string[] = [];
  vi.useFakeTimers({ toFake: ['Date'] });
  for (const written of [
    ['personal', 'team'],
    ['personal', 'team'],
    ['team', 'personal'],
  ]) {
    await act(async () => setOrgs([personal, org('team')]));
    const texts = written.map((workspace) => `Begun in ${workspace} ${left.length}`);
    for (const [index, text] of texts.entries()) {
      vi.advanceTimersByTime(1);
      act(() => changeDraft(place(written[index]!), NO_TEXT, { text }));
    }
    await act(async () => setOrgs([personal]));
    expect(result.current.scope).toBe('personal');
    expect(getDraft(place('personal'), NO_TEXT).text).toBe(texts[1]);
    left.push(texts[0]!);
    const listed = screen.getAllByRole('region').map(({ textContent }) => /Begun.*/.exec(textContent!)?.[0]);
    expect(listed.sort()).toEqual([...left].sort());
  }
  vi.useRealTimers();
});

test('whoever is put out of a team is told so once they look, and whoever has left the list themselves isn’t', async () => {
  render(<Toasts />);
  writeSelectedWorkspace('gone');
  const looks = () => act(() => void window.dispatchEvent(new Event('focus')));
  const told = () => {
    looks();
    const said = screen.getByRole('status').textContent;
    for (const button of screen.queryAllByRole('button', { name: 'Dismiss' })) act(() => button.click());
    return said;
  };
  // Of the tests before.
  told();
  // While the app was closed.
  await act(() => reloadOrgs());
  expect(told()).toBe('You are no longer in the team that you worked in last.');
  writeSelectedWorkspace('personal');

  api.fetchOrgs.mockResolvedValue([personal, org('b')]);
  await act(() => reloadOrgs());
  expect(screen.getByRole('status').textContent).toBe('');
  expect(told()).toBe('You are no longer in “a”.');

  act(() => setOrgs([personal]));
  api.fetchOrgs.mockResolvedValue([personal]);
  await act(() => reloadOrgs());
  // The next person has other teams.
  act(clearOrgs);
  api.fetchOrgs.mockResolvedValue([org('pers_2')]);
  await act(() => reloadOrgs());
  expect(told()).toBe('');

  // What was begun in the team is told of at the same moment.
  api.fetchOrgs.mockResolvedValue([personal, org('c')]);
  await act(() => reloadOrgs());
  renderHook(() => useWorkspaceScope('c'));
  changeDraft(':issue:new:c', NO_TEXT, { text: 'Half an issue' });
  api.fetchOrgs.mockResolvedValue([personal]);
  await act(() => reloadOrgs());
  expect(screen.getByRole('status').textContent).toBe('');
  expect(told()).toMatch(/^You are no longer in “c”\.What you began in that team is in your personal workspace/);
});

test('a failed load keeps the list', async () => {
  const { result } = renderHook(() => useWorkspaceScope());
  await act(() => result.current.reloadOrgs());
  api.fetchOrgs.mockRejectedValueOnce(new Error('Failed to fetch organizations'));
  await act(() => expect(result.current.reloadOrgs()).rejects.toThrow('Failed to fetch organizations'));
  expect(result.current.orgs).toHaveLength(3);
});

test('creating a team asks for a name, shows what went wrong and selects the new one', async () => {
  const { result } = renderHook(() => useWorkspaceScope());
  await act(() => result.current.reloadOrgs());
  act(() => result.current.setCreatingOrg(true));
  act(() => result.current.setNewOrgName('  '));
  await act(() => result.current.handleCreateOrg());
  expect(result.current.orgError).toBe('Team name is required');
  expect(api.createOrg).not.toHaveBeenCalled();

  act(() => result.current.setNewOrgName(' Aardvark '));
  api.createOrg.mockRejectedValueOnce(new Error('That name is taken')).mockResolvedValueOnce(org('new', 'Aardvark'));
  await act(() => result.current.handleCreateOrg());
  expect(result.current).toMatchObject({ orgError: 'That name is taken', creatingOrg: true, busyOrg: false });
  await act(() => result.current.handleCreateOrg());
  expect(api.createOrg).toHaveBeenLastCalledWith({ name: 'Aardvark' });
  expect(result.current).toMatchObject({ scope: 'new', creatingOrg: false, newOrgName: '', orgError: '' });
  expect(result.current.orgs.map(({ name }) => name)).toEqual(['a', 'Aardvark', 'b', 'Personal']);
});

test('a team that can’t be made says so also when its card was closed meanwhile', async () => {
  const { result } = renderHook(() => useWorkspaceScope());
  act(() => result.current.setCreatingOrg(true));
  act(() => result.current.setNewOrgName('Aardvark'));
  let refuse = (_: Error) => {};
  api.createOrg.mockReturnValueOnce(new Promise((_, reject) => (refuse = reject)));
  await act(async () => void result.current.handleCreateOrg());
  act(() => result.current.setCreatingOrg(false));
  await act(async () => refuse(new Error('That name is taken')));
  act(() => result.current.setCreatingOrg(true));
  expect(result.current).toMatchObject({ newOrgName: 'Aardvark', orgError: 'That name is taken' });
  act(() => result.current.setNewOrgName(''));
});

test('the frame reaches the page of every tab, and a late clean-up never takes a newer one away', () => {
  const page = () => ({ onSelectScope: vi.fn(), onNewTeam: vi.fn() });
  const [old, next, other] = [page(), page(), page()];
  const removeOld = registerScopeHandler('t1', old);
  registerScopeHandler('t2', other);
  const removeNext = registerScopeHandler('t1', next);
  removeOld();
  expect(scopeHandlerFor('t1')).toBe(next);
  broadcastScope('a');
  expect([old, next, other].map(({ onSelectScope }) => onSelectScope.mock.calls.length)).toEqual([0, 1, 1]);
  removeNext();
  expect(scopeHandlerFor('t1')).toBeUndefined();
});
