// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import { Toasts } from '../../kit/toast';
import { AgentNameEditor } from './agent-name-editor';

afterEach(cleanup);

test('a name that is refused gives way to the old one, and the person hears why', async () => {
  const user = userEvent.setup();
  const refuse = () => Promise.reject(new Error('That name is taken.'));
  render(
    <>
      <AgentNameEditor label="backend" canEdit onRename={refuse} />
      <Toasts />
    </>,
  );
  await user.click(screen.getByRole('button', { name: 'backend' }));
  await user.clear(screen.getByRole('textbox'));
  await user.keyboard('frontend{Enter}');
  await screen.findByText('That name is taken.');
  expect(await screen.findByRole('button', { name: 'backend' })).toBe(document.activeElement);
});

test('what somebody else has named it meanwhile stays, and a name that isn’t saved is told', async () => {
  const user = userEvent.setup();
  const rename = vi.fn(async () => {});
  const shown = (label: string) => (
    <>
      <AgentNameEditor label={label} canEdit onRename={rename} />
      <Toasts />
    </>
  );
  const { rerender } = render(shown('Bolt'));
  await user.click(screen.getByRole('button', { name: 'Bolt' }));
  rerender(shown('Spark'));
  await user.tab();
  await user.click(await screen.findByRole('button', { name: 'Spark' }));
  await user.keyboard('Mine');
  rerender(shown('Theirs'));
  await user.tab();
  await screen.findByText('Somebody has named it “Theirs” meanwhile, so “Mine” wasn’t saved.');
  expect(rename).not.toHaveBeenCalled();
});
