// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { afterEach, expect, test } from 'vitest';
import { Button } from './button';
import { Dialog } from './dialog';
import { MenuItem } from './menu-item';
import { Popover } from './popover';
import { LayerHost, useConfirm } from './use-confirm';

afterEach(cleanup);

function Rename() {
  const [open, setOpen] = useState(false);
  const [name, setName] = useState('');
  return (
    <>
      <Popover trigger={<button type="button">More</button>}>
        <MenuItem onSelect={() => setOpen(true)}>Rename</MenuItem>
      </Popover>
      <Dialog
        open={open}
        onClose={() => setOpen(false)}
        title="Rename"
        lost={name && 'The name goes with the dialog.'}
        footer={<Button>Save</Button>}
      >
        <input aria-label="Name" value={name} onChange={(event) => setName(event.target.value)} />
      </Dialog>
    </>
  );
}

const dialogs = () => screen.queryAllByRole('dialog').map((dialog) => dialog.querySelector('h2')!.textContent);

test('a dialog asks before something is lost with it, and gives the focus back to where it came from', async () => {
  const user = userEvent.setup();
  render(<Rename />, { wrapper: LayerHost });
  const more = screen.getByText('More');
  await user.click(more);
  await user.click(screen.getByRole('menuitem', { name: 'Rename' }));
  expect(screen.queryByRole('menu')).toBeNull();
  expect(document.activeElement).toBe(screen.getByLabelText('Name'));

  await user.keyboard('{Escape}');
  expect(dialogs()).toEqual([]);
  expect(document.activeElement).toBe(more);

  await user.click(more);
  await user.click(screen.getByRole('menuitem', { name: 'Rename' }));
  await user.keyboard('Pay{Escape}');
  expect(dialogs()).toEqual(['Rename', 'Leave now?']);
  await user.keyboard('{Escape}');
  expect(dialogs()).toEqual(['Rename']);
  expect(document.activeElement).toBe(screen.getByLabelText('Name'));

  await user.click(screen.getAllByRole('button', { name: 'Close' }).at(-1)!);
  await user.click(screen.getByRole('button', { name: 'Leave' }));
  await act(async () => {});
  expect(dialogs()).toEqual([]);
  expect(document.activeElement).toBe(more);
});

test('a menu begins with its first entry, and the arrow keys pass through all of them', async () => {
  const user = userEvent.setup();
  render(
    <Popover trigger={<button type="button">Workspace</button>}>
      <a href="/settings" role="menuitem">
        Settings
      </a>
      <button type="button">Dark</button>
      <div role="listbox">
        <button type="button" role="option" aria-selected>
          Research
        </button>
      </div>
      <MenuItem onSelect={() => {}}>New team</MenuItem>
    </Popover>,
  );
  const stops = [];
  await user.tab();
  for (const key of ['{Enter}', '{ArrowDown}', '{ArrowDown}', '{ArrowDown}', '{End}']) {
    await user.keyboard(key);
    stops.push(document.activeElement?.textContent);
  }
  expect(stops).toEqual(['Settings', 'Research', 'New team', 'Settings', 'New team']);
});

test.each([
  ['s', 'Search'],
  ['pu', 'Pulse'],
  ['payments a', 'Payments api'],
  ['pp', 'Pulse'],
])('in a menu the typed letters %j lead to %s', async (letters, name) => {
  const user = userEvent.setup();
  render(
    <Popover trigger={<button type="button">Open</button>}>
      {['Payouts', 'Search', 'Payments api', 'Pulse'].map((name) => (
        <MenuItem key={name} onSelect={() => {}}>
          {name}
        </MenuItem>
      ))}
    </Popover>,
  );
  await user.click(screen.getByText('Open'));
  await user.keyboard(letters);
  expect(document.activeElement?.textContent).toBe(name);
});

function Delete({ onYes }: { onYes: () => void }) {
  const { ask } = useConfirm();
  const remove = async () => {
    for (const title of ['Delete it?', 'Its files too?']) {
      if (await ask({ title, action: 'Yes, delete' })) onYes();
    }
  };
  return <Button onClick={remove}>Delete</Button>;
}

test('a double click on what asks first isn’t the answer as well', async () => {
  let answers = 0;
  render(<Delete onYes={() => answers++} />, { wrapper: LayerHost });
  fireEvent.click(screen.getByText('Delete'), { detail: 1 });
  const yes = await screen.findByText('Yes, delete');
  await act(async () => void fireEvent.click(yes, { detail: 2 }));
  expect(answers).toBe(0);
  await act(async () => void fireEvent.click(yes, { detail: 1 }));
  expect(answers).toBe(1);
  // Nor is one on an answer that of the next question.
  const next = within(await screen.findByRole('dialog', { name: 'Its files too?' })).getByText('Yes, delete');
  expect(document.activeElement?.closest('[role=dialog]')).toBe(next.closest('[role=dialog]'));
  await act(async () => void fireEvent.click(next, { detail: 2 }));
  expect(answers).toBe(1);
});

test('what opened it a moment ago neither answers a question nor sends it away', async () => {
  const user = userEvent.setup();
  let answers = 0;
  render(<Delete onYes={() => answers++} />, { wrapper: LayerHost });
  screen.getByText('Delete').focus();
  await user.keyboard('{Enter}{Enter}');
  fireEvent.click(screen.getByRole('button', { name: 'Close' }), { detail: 2 });
  expect([dialogs(), answers]).toEqual([['Delete it?'], 0]);
  await user.keyboard('{Tab}{Tab}{Enter}');
  expect([dialogs(), answers]).toEqual([['Its files too?'], 1]);
  fireEvent.click(screen.getByRole('button', { name: 'Close' }), { detail: 1 });
  await act(async () => {});
  expect([dialogs(), answers]).toEqual([[], 1]);
});

test('a question goes with who asked it, and nothing more is asked for them', async () => {
  const { rerender } = render(<Delete onYes={() => {}} />, { wrapper: LayerHost });
  await act(async () => void fireEvent.click(screen.getByText('Delete'), { detail: 1 }));
  expect(dialogs()).toEqual(['Delete it?']);
  await act(async () => rerender(null));
  expect(dialogs()).toEqual([]);
});
