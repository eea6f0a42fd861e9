// @vitest-environment jsdom
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test } from 'vitest';
import { Toasts } from '../../../kit/toast';
import { AttachChip } from './attach-chip';

test('a chip that has to stay says why and can be tried again', async () => {
  const user = userEvent.setup();
  // Rejects as a failed request would; the chip awaits this promise and hands the reason to a
  // toast, which is why `Toasts` is rendered next to it.
  const refuse = () => Promise.reject(new Error('Only editors can detach skills.'));
  render(
    <>
      <AttachChip
        icon={null}
        name="Review"
        caption="Skill"
        tooltip=""
        removeLabel="Detach"
        removeTitle=""
        onRemove={refuse}
      />
      <Toasts />
    </>,
  );
  const remove = screen.getByRole<HTMLButtonElement>('button', { name: 'Detach' });
  await user.click(remove);
  await screen.findByText('Only editors can detach skills.');
  // Checked on the element found before the click, after the toast has appeared: the button is
  // still the same one and the chip has left its removing state.
  expect(remove.disabled).toBe(false);
});
