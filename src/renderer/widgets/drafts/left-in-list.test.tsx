// @vitest-environment jsdom
import { act, cleanup, render, renderHook, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import type { Org } from '../../../common/workspaces';
import { installDesktop } from '../../testing/desktop';

installDesktop();
vi.mock('../../state/auth', () => ({ useAuth: () => ({ user: { id: 'mia' } }) }));
const { Refusal } = await import('../../api/request');
const { changeDraft, useDraftName } = await import('../../state/drafts');
const { moveDraft } = await import('../../state/stored-drafts');
const { LeftForWorkspaces, LeftInList } = await import('./left-in-list');

afterEach(cleanup);

test('a list shows what was written in things that are gone, and only there', async () => {
  const write = (place: string, text: string) => changeDraft(`mia:room:${place}`, { text: '' }, { text });
  renderHook(() => useDraftName('room:gone', 'Payouts'));
  write('gone:bolt', 'Half a sentence');
  const handoff = { preview: 'An agent’s own words' };
  changeDraft('mia:room:gone:space', { text: '', handoff: null as object | null }, { text: 'Another one', handoff });
  changeDraft('mia:room:gone:space:b', { handoff: null as object | null }, { handoff });
  write('closed:bolt', 'Behind a door');
  write('listed:bolt', 'Still there');
  write('elsewhere:bolt', 'In another workspace');
  // Direct messages of a workspace.
  write('org:dm:tom', 'Hello Tom');
  const ask = vi.fn(async (id: string) => {
    if (id !== 'elsewhere') throw new Refusal('No.', id === 'gone' ? 404 : 403);
  });
  const list = (listed: { id: string }[]) => <LeftInList kind="room" listed={listed} ask={ask} />;
  const { rerender } = render(list([{ id: 'listed' }]));
  const written = () => screen.queryAllByRole('region').map(({ textContent }) => textContent);
  await screen.findByText('Half a sentence');
  expect(written()).toEqual([
    expect.stringMatching(/“Payouts” was removed.*Half a sentence$/),
    expect.stringMatching(/^Unsent text.*Another one$/),
    expect.stringMatching(/A session was removed.*Behind a door$/),
  ]);
  expect(ask.mock.calls.flat().sort()).toEqual(['closed', 'elsewhere', 'gone']);

  await userEvent.click(screen.getAllByRole('button', { name: 'Discard' })[2]!);
  await userEvent.click(screen.getByRole('button', { name: 'Undo' }));
  screen.getByText('Behind a door');
  // Somebody removes one while the list is on view.
  rerender(list([]));
  await screen.findByText('Still there');
});

test('what was begun for a team that is gone, or waits behind another text, is shown in the list', async () => {
  const { setOrgs } = await import('../../state/orgs-store');
  const orgs = [{ id: 'pers_1', isPersonal: true }, { id: 'team' }] as Org[];
  const write = (workspace: string) =>
    changeDraft(`mia:issue:new:${workspace}`, { title: '' }, { title: `Begun in ${workspace}` });
  for (const workspace of ['personal', 'team', 'gone', 'pers_1']) write(workspace);
  setOrgs(orgs);
  render(<LeftInList kind="issue" listed={[]} ask={vi.fn()} />);
  expect(screen.getAllByRole('region').map(({ textContent }) => textContent)).toEqual([
    expect.stringMatching(/^Its team was removed, or is closed to you now.*Begun in gone$/),
    expect.stringMatching(/^Unsent text.*Begun in pers_1$/),
  ]);
  cleanup();

  // Those of a memory are also told apart by where it is to live, and a title may be a single word.
  const at = (place: string) => `mia:memory:new:${place}`;
  for (const place of ['personal:user', 'team:', 'team:room', 'gone:user']) {
    changeDraft(at(place), { title: '' }, { title: place.replace(':', '-') });
  }
  render(<LeftForWorkspaces kind="memory" />);
  expect(screen.getByRole('region').textContent).toMatch(/gone-user$/);
  act(() => void moveDraft(at('gone:user'), at('personal:')));
  expect(screen.queryByRole('region')).toBeNull();
});

test('a server that can’t be reached makes nothing look removed', async () => {
  changeDraft('mia:doc:far', { content: '' }, { content: '遠く' });
  const ask = vi.fn().mockRejectedValue(new TypeError('Failed to fetch'));
  const { container } = render(<LeftInList kind="doc" listed={[]} ask={ask} />);
  await vi.waitFor(() => expect(ask).toHaveBeenCalled());
  expect(container.textContent).toBe('');
});
