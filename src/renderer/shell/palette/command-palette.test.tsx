// @vitest-environment jsdom
import { act, cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import { installDesktop } from '../../testing/desktop';

installDesktop();
vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
const fetchRooms = vi.hoisted(() => vi.fn());
vi.mock('../../api/rooms', () => ({ fetchRooms }));
const { CommandPalette } = await import('./command-palette');
const { refreshSessions } = await import('../../state/sessions-store');
const { ThemeProvider } = await import('../../state/theme');

afterEach(cleanup);

const input = () => screen.getByRole<HTMLInputElement>('combobox');

/** Opens the palette; the answer holds what it does, in order. */
async function openPalette(): Promise<unknown[]> {
  const done: unknown[] = [];
  const onClose = () => done.push('closed');
  const openPage = (href: string, newWindow: boolean) => done.push([href, newWindow]);
  render(
    <ThemeProvider>
      <CommandPalette open onClose={onClose} openPage={openPage} newSessionHref="/dashboard?compose=1" />
    </ThemeProvider>,
  );
  await waitFor(() => expect(document.activeElement).toBe(input()));
  return done;
}

test('the keys find an entry, close the palette and then run the entry', async () => {
  const user = userEvent.setup();
  const done = await openPalette();

  await user.keyboard('nothing like it{ArrowDown}{Enter}');
  expect(done).toEqual([]);
  await user.clear(input());
  // Switch to dark theme, Swarms, New swarm
  await user.keyboard('sw{ArrowDown}{ArrowDown}{ArrowDown}{ArrowUp}{Control>}{Enter}{/Control}');
  expect(done).toEqual(['closed', ['/swarms', true]]);
});

test('a screen reader is led to another entry whenever Enter opens another', async () => {
  const user = userEvent.setup();
  await openPalette();
  const active = () => document.getElementById(input().getAttribute('aria-activedescendant')!)!;
  await user.keyboard('issues');
  const { id } = active();
  expect(active().textContent).toBe('Issues');
  await user.clear(input());
  await user.keyboard('pulse');
  expect(active().textContent).toBe('Pulse');
  expect(active().id).not.toBe(id);
});

test('Enter opens the session that was chosen, also when the list has changed its order meanwhile', async () => {
  const list = (...ids: string[]) => {
    fetchRooms.mockResolvedValueOnce(ids.map((id) => ({ id, name: `Sprint ${id}`, status: 'active' })));
    return act(() => refreshSessions('a'));
  };
  await list('1', '2', '3');
  const user = userEvent.setup();
  const done = await openPalette();
  await user.keyboard('sprint{ArrowDown}');
  await list('2', '3', '1');
  await user.keyboard('{Enter}');
  expect(done).toEqual(['closed', ['/room/2', false]]);
});
