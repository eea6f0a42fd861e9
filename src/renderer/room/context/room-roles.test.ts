import { expect, test } from 'vitest';
import type { ControlMode, RoomRole } from '../../../common/rooms';
import { canPloveWithRole, controlModeLabel, ploveDeniedReason, roomRoleLabel } from './room-roles';

const VIEWER = 'Viewers cannot plove agents';
const HOST = 'Only the host can plove in host-only mode';
const ASK = 'Request control to plove this agent';

/** What locks the composer in the modes open, driver and host, first without control of the agent, then with it. */
test.each<[RoomRole | undefined, (string | null)[], (string | null)[]]>([
  ['owner', [null, null, null], [null, null, null]],
  ['editor', [null, ASK, HOST], [null, null, HOST]],
  ['viewer', [VIEWER, VIEWER, VIEWER], [VIEWER, VIEWER, VIEWER]],
  [undefined, [VIEWER, VIEWER, VIEWER], [VIEWER, VIEWER, VIEWER]],
])('%s', (role, watching, driving) => {
  const modes: ControlMode[] = ['open', 'driver', 'host'];
  for (const [isDrivingAgent, reasons] of [
    [false, watching],
    [true, driving],
  ] as const) {
    const standings = modes.map((controlMode) => ({ role, controlMode, isDrivingAgent }));
    expect(standings.map(ploveDeniedReason)).toEqual(reasons);
    expect(standings.map(canPloveWithRole)).toEqual(reasons.map((reason) => reason === null));
  }
});

test('what is not known is called by the least', () => {
  expect(roomRoleLabel(undefined)).toBe('Viewer');
  expect(controlModeLabel(undefined)).toBe('Host only');
});
