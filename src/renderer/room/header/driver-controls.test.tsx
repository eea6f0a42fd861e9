// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { DriverControls, DriverNotice, type Driving } from './driver-controls';

// The queries search the whole document, so what one case rendered must be gone before the next.
afterEach(cleanup);

type Given = Partial<Driving>;
const asked = { name: 'Editor' };
/**
 * These come from the notice, which is rendered after the controls, so they follow the control's
 * own button in the expected lists.
 */
const ANSWERS = ['Grant', 'Dismiss'];

// Columns: the situation, the props that differ, the buttons in order, and the notice or null. The
// last case has both a foreign request and an own one: the foreign one silences the waiting
// notice.
test.each<[string, Given, string[], string | null]>([
  ['nobody drives', {}, ['Request control'], null],
  ['the own request waits', { pendingOutgoing: true }, ['Waiting for approval…'], 'Waiting for the host'],
  ['the person drives', { amDriver: true }, ['Release'], null],
  [
    'somebody asks the driver',
    { amDriver: true, pendingRequest: asked },
    ['Release', ...ANSWERS],
    'Editor wants control of Bolt',
  ],
  [
    'somebody asks the host for all agents',
    { canGrant: true, pendingRequest: { ...asked, isForAll: true } },
    ['Request', ...ANSWERS],
    'Editor wants control of all agents',
  ],
  ['somebody asks another', { pendingRequest: asked, pendingOutgoing: true }, ['Waiting'], null],
])('while %s', (_when, given, buttons, notice) => {
  const driving: Driving = {
    agentLabel: 'Bolt',
    amDriver: false,
    onRequestDrive: vi.fn(),
    onReleaseDrive: vi.fn(),
    onGrantDrive: vi.fn(),
    onDismissRequest: vi.fn(),
    ...given,
  };
  render(
    <>
      <DriverControls {...driving} />
      <DriverNotice {...driving} />
    </>,
  );
  const shown = screen.getAllByRole('button').map(({ textContent }) => textContent);
  // Compares parts of the text because the wide and narrow labels are both in the DOM: "Request
  // control" reads as "Request controlDrive". The number and order of buttons must still match.
  expect(shown).toEqual(buttons.map((name) => expect.stringContaining(name)));
  // A null expectation stays null and so demands that no notice is rendered.
  expect(screen.queryByRole('status')?.textContent ?? null).toEqual(notice && expect.stringContaining(notice));
});
