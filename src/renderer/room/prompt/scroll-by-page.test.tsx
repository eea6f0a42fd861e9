// @vitest-environment jsdom
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { PromptInput } from './prompt-input';

test.each([true, false])('“Page Down” is the browser’s unless a conversation is on view: %s', (isOnView) => {
  const scrollBy = vi.fn();
  Object.assign(Element.prototype, { scrollBy, checkVisibility: () => isOnView });
  const { unmount } = render(
    <>
      <div data-conversation />
      <PromptInput aria-label="Prompt" onSubmit={() => {}} />
    </>,
  );
  const field = screen.getByRole('textbox');
  field.focus();
  expect(fireEvent.keyDown(field, { key: 'PageDown' })).toBe(!isOnView);
  expect(scrollBy).toHaveBeenCalledTimes(isOnView ? 1 : 0);
  unmount();
});
