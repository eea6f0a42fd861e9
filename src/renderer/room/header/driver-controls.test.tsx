// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import type { ComponentProps } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { DriverControls } from './driver-controls';

afterEach(cleanup);

type Given = Partial<ComponentProps<typeof DriverControls>>;

test.each<[string, Given, string[], string | null]>([
  ['nobody drives', {}, ['Request control'], null],
  ['the own request waits', { pendingOutgoing: true }, ['Waiting for approval…'], 'Waiting for the host'],
  ['the person drives', { amDriver: true }, ['Release'], null],
  ['somebody asks the driver', { amDriver: true, pendingRequest: 'Editor' }, ['Release', 'Grant', 'Dismiss'], 'Editor'],
  ['somebody asks the host', { canGrant: true, pendingRequest: 'Editor' }, ['Request', 'Grant', 'Dismiss'], 'Editor'],
  ['somebody asks another', { pendingRequest: 'Editor', pendingOutgoing: true }, ['Waiting'], null],
])('while %s', (_when, given, buttons, notice) => {
  render(
    <DriverControls
      amDriver={false}
      onRequestDrive={vi.fn()}
      onReleaseDrive={vi.fn()}
      onGrantDrive={vi.fn()}
      onDismissRequest={vi.fn()}
      {...given}
    />,
  );
  const shown = screen.getAllByRole('button').map(({ textContent }) => textContent);
  expect(shown).toEqual(buttons.map((name) => expect.stringContaining(name)));
  expect(screen.queryByRole('status')?.textContent ?? null).toEqual(notice && expect.stringContaining(notice));
});
