// @vitest-environment jsdom
import { render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';

// Fields left out here read as undefined, so the component must cope without room info or a
// runtime.
vi.mock('../../context/room-context', () => ({
  useRoomContext: () => ({ canManage: true, controlMode: 'open', approvalMode: 'of a newer server' }),
}));
/**
 * Imported after the mock is set up, so that the component gets the mocked context.
 */
const { GeneralSettings } = await import('./general-settings');

test('approvals that only a newer server knows aren’t shown as another mode', () => {
  render(<GeneralSettings />);
  const { selectedOptions } = screen.getByLabelText<HTMLSelectElement>('Approval gates');
  expect(selectedOptions[0]!.textContent).toBe('Set by a newer Nuvra');
});
