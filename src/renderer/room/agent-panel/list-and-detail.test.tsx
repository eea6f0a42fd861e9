// @vitest-environment jsdom
import { render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { ListAndDetail } from './list-and-detail';

const view = (isOpen: boolean) => (
  <ListAndDetail listWidth={null} isOpen={isOpen} list={<button type="button">Row</button>}>
    Detail
  </ListAndDetail>
);

test('the focus goes into the detail that covers the list, and back to its row', () => {
  const { rerender } = render(view(false));
  screen.getByText('Row').focus();
  rerender(view(true));
  expect(document.activeElement).toBe(screen.getByText('Detail'));
  rerender(view(false));
  expect(document.activeElement).toBe(screen.getByText('Row'));
});
