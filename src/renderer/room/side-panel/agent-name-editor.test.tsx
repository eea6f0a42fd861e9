// @vitest-environment jsdom
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test } from 'vitest';
import { Toasts } from '../../kit/toast';
import { AgentNameEditor } from './agent-name-editor';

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
