// @vitest-environment jsdom
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import { installDesktop } from '../desktop.test-kit';

installDesktop();
vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
const { CommandPalette } = await import('./command-palette');
const { ThemeProvider } = await import('./theme');

afterEach(cleanup);

test('the keys find an entry, close the palette and then run the entry', async () => {
  const done: unknown[] = [];
  const onClose = () => done.push('closed');
  const openPage = (href: string, newWindow: boolean) => done.push([href, newWindow]);
  const user = userEvent.setup();
  render(
    <ThemeProvider>
      <CommandPalette open onClose={onClose} openPage={openPage} newSessionHref="/dashboard?compose=1" />
    </ThemeProvider>,
  );
  const input = () => screen.getByRole<HTMLInputElement>('combobox');
  await waitFor(() => expect(document.activeElement).toBe(input()));

  await user.keyboard('nothing like it{ArrowDown}{Enter}');
  expect(done).toEqual([]);
  await user.clear(input());
  // Switch to dark theme, Swarms, New swarm
  await user.keyboard('sw{ArrowDown}{ArrowDown}{ArrowDown}{ArrowUp}{Control>}{Enter}{/Control}');
  expect(done).toEqual(['closed', ['/swarms', true]]);
});
