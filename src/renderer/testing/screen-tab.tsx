/** A screen in a tab of its own, under fake timers. Import it after `installDesktop`. */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { type ComponentType, useState } from 'react';
import { vi } from 'vitest';
import { splitHref, TabNavContext } from '../api/tab-nav';
import { LayerHost } from '../kit/use-confirm';
import { TabActiveProvider } from '../lib/on-view';

export const settle = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));
export const press = async (
  name: string | RegExp,
  role = 'button',
  within: Pick<typeof screen, 'getByRole'> = screen,
) => {
  fireEvent.click(within.getByRole(role, { name }));
  await settle();
};
export const type = (label: string, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } });
export const typed = (label: string) => screen.getByLabelText<HTMLInputElement>(label).value;
export const alert = () => screen.getByRole('alert').textContent;
export const alerts = () => screen.queryAllByRole('alert').map(({ textContent }) => textContent);

/** The second segment of the address is the screen's `id`. */
export async function open(Screen: ComponentType, start: string, startsActive = true) {
  const tab = { href: start, setActive: (_active: boolean) => {} };
  const params = { id: splitHref(start).pathname.split('/')[2] };
  function Tab() {
    const [href, navigate] = useState(start);
    const [active, setActive] = useState(startsActive);
    Object.assign(tab, { href, setActive });
    return (
      <TabNavContext value={{ tabId: 'tab', ...splitHref(href), params, navigate } as never}>
        <TabActiveProvider active={active}>
          <LayerHost>
            <Screen />
          </LayerHost>
        </TabActiveProvider>
      </TabNavContext>
    );
  }
  render(<Tab />);
  await settle();
  return tab;
}
