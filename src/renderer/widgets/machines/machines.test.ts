// @vitest-environment jsdom
import { beforeEach, describe, expect, it } from 'vitest';
import type { AgentBackendOption, Machine } from '../../../common/workspaces';
import { testMachine } from '../../testing/machine';
import {
  lastMachine,
  machineForLackOfCloud,
  machinesForWorkspace,
  onceStartIsKnown,
  pickDefaultMachine,
  rememberMachine,
} from './machine-choice';
import { accessLabel, expiresIn, sortMachines, statusLine, timeAgo } from './machine-ui';
import { diskStatus, diskUsedFraction, formatBytes, formatUptime, machineHasBackend } from './machines';
import { unavailable } from './run-target';

const GIB = 1024 ** 3;
const tool = (id: 'cursor' | 'claude' | 'codex', installed: boolean) => ({ id, label: id, installed });
/**
 * The used part is worked out from the free one, so that both add up to 100 GiB; the other fields
 * are fillers.
 */
const disk = (freeBytes: number): Machine['stats'] => ({
  disk: { path: '/', totalBytes: 100 * GIB, freeBytes, usedBytes: 100 * GIB - freeBytes },
  memoryTotalBytes: 1,
  memoryFreeBytes: 1,
  cpuCount: 1,
  uptimeSec: 1,
  reportedAt: 1,
});
const ids = (machines: Machine[]) => machines.map(({ id }) => id).join(' ');

// A machine remembered by one case would otherwise steer the choice in the next.
beforeEach(() => localStorage.clear());

describe('what a machine can run', () => {
  const some = testMachine('a', { agents: [tool('cursor', true), tool('claude', false)] });

  // The backend 'claude-code' is looked up as the tool 'claude', which is listed but not
  // installed, while 'codex' isn't listed at all. An unknown backend passes because it falls back
  // to a known one whose tool is there: cursor, the one installed tool.
  it.each([
    ['cursor', true],
    ['something new', true],
    ['claude-code', false],
    ['codex', false],
  ])('%s: %s', (backend, can) => {
    expect(machineHasBackend(some, backend)).toBe(can);
    expect(machineHasBackend(testMachine('b', { agents: [] }), backend)).toBe(true);
  });

  it('names what is in the way, being offline first', () => {
    expect(unavailable(some, 'claude-code')).toBe("Claude Code isn't installed");
    // The tool is missing here too, but being offline is checked first and hides that reason.
    expect(unavailable({ ...some, online: false }, 'claude-code')).toBe('Offline');
    expect(unavailable(some, 'cursor')).toBe('');
  });
});

describe('the machine chosen for a new agent', () => {
  // The order matters: the first two can't run codex, one being offline and the other lacking the
  // tool, so 'first' is the earliest that can.
  const machines = [
    testMachine('asleep', { online: false }),
    testMachine('no-tool', { agents: [tool('codex', false)] }),
    testMachine('first'),
    testMachine('second'),
  ];

  it.each([
    { what: 'the preferred one over the last one', preferred: 'second', last: 'first', chosen: 'second' },
    { what: 'the last one when the preferred one is offline', preferred: 'asleep', last: 'second', chosen: 'second' },
    { what: 'the first that can, when the last one lacks the tool', last: 'no-tool', chosen: 'first' },
    { what: 'the first that can, when there is nothing to go by', chosen: 'first' },
  ])('is $what', ({ preferred, last, chosen }) => {
    // Cases without `last` start from the emptied storage, so there is nothing to go by but the
    // list.
    if (last) rememberMachine(last);
    expect(pickDefaultMachine(machines, 'codex', preferred)).toBe(chosen);
  });

  it('comes with a tool that can ask, where it has one', () => {
    // A tool that is too old 'to ask' still counts as able to run, as only 'to run' rules it out.
    // That is why codex is taken when it stands alone, yet loses to cursor although it comes first
    // in the list.
    const codex = { ...tool('codex', true), version: '0.140.0', tooOld: 'to ask' as const, update: 'codex update' };
    const chosen = (...agents: Machine['agents']) =>
      machineForLackOfCloud([], [testMachine('old', { agents })])?.agent.backend;
    expect(chosen(codex, tool('cursor', true))).toBe('cursor');
    expect(chosen(codex)).toBe('codex');
  });

  it('isn’t given up for a free model in the cloud while the machines are still to come', () => {
    const agent = (auth: 'free' | 'key') =>
      ({ backend: 'opencode', ready: true, auth }) as unknown as AgentBackendOption;
    const offered = (machines: Machine[] | null, ...options: AgentBackendOption[]) =>
      onceStartIsKnown(options, machines)?.length;
    // Undefined means that the start isn't settled yet. A free option alone waits for the
    // machines; an empty list of them settles it, and so does a second option that has a key, even
    // while the machines are still null.
    expect(offered(null, agent('free'))).toBeUndefined();
    expect(offered([], agent('free'))).toBe(1);
    expect(offered(null, agent('free'), agent('key'))).toBe(2);
  });

  it('is none when no machine can do the work', () => {
    // The slice leaves just the offline machine and the one without the tool. Being preferred
    // doesn't help the offline one.
    expect(pickDefaultMachine(machines.slice(0, 2), 'codex', 'asleep')).toBeNull();
    expect(lastMachine()).toBeNull();
  });
});

it('lists the own machines first and no other team’s', () => {
  const machines = [
    testMachine('team', { kind: 'team', orgId: 'org_a' }),
    testMachine('other-team', { kind: 'team', orgId: 'org_b' }),
    testMachine('mine'),
  ];
  // The team's machine comes first in the input, so this shows that the own ones are moved ahead
  // and not merely kept in order.
  expect(ids(machinesForWorkspace(machines, 'org_a'))).toBe('mine team');
  expect(ids(machinesForWorkspace(machines))).toBe('mine');
});

it('sorts this computer first, the online ones next, then by the chosen measure', () => {
  // The values are picked for the edge cases: 'silent' has no disk report, 'roomy' has a limit of
  // 0, and 'off' was seen last of all but is offline.
  const machines = [
    testMachine('off', { online: false, lastSeenAt: 9 }),
    testMachine('full', { stats: disk(0), activeRuns: 4, maxConcurrent: 4, lastSeenAt: 1 }),
    testMachine('silent', { stats: null, activeRuns: 3, maxConcurrent: 4, lastSeenAt: 3 }),
    testMachine('roomy', { stats: disk(50 * GIB), activeRuns: 1, maxConcurrent: 0, lastSeenAt: 2 }),
    testMachine('this', { online: false, lastSeenAt: 0 }),
  ];
  expect(ids(sortMachines(machines, 'this'))).toBe('this silent roomy full off');
  // 'silent' counts as -1 bytes free and so lands behind 'full', which reported 0.
  expect(ids(sortMachines(machines, 'this', 'free'))).toBe('this roomy full silent off');
  // The loads are 3/4 for 'silent' and 1 for both 'roomy' and 'full'; that tie goes to 'roomy',
  // seen at 2 rather than 1. With null for this computer, 'this' is sorted like any other offline
  // machine and ends last.
  expect(ids(sortMachines(machines, null, 'busy'))).toBe('silent roomy full off this');
});

// The limits belong to the better rating: exactly 2 GiB is already 'low', and exactly 5 GiB is
// 'ok'.
it.each([
  [2 * GIB - 1, 'critical'],
  [2 * GIB, 'low'],
  [5 * GIB, 'ok'],
])('rates a disk with %d bytes free as %s', (free, status) => {
  expect(diskStatus({ stats: disk(free) })).toBe(status);
});

it('knows nothing of a disk that was never reported', () => {
  // The report can be missing as a whole or lack just its disk part; both must give the same
  // answer.
  for (const stats of [null, { ...disk(1)!, disk: null }]) {
    expect([diskStatus({ stats }), diskUsedFraction({ stats })]).toEqual(['unknown', null]);
  }
  expect(diskUsedFraction({ stats: disk(25 * GIB) })).toBe(0.75);
});

it('writes sizes, times and expiries', () => {
  // One byte less than 1024 ** 2 is divided once and then rounded, hence "1024 KB" and not "1.0
  // MB". Beyond PB there is no larger unit, so the number just grows.
  const sizes = [0, null, 1023, 1024, 1536, 1024 ** 2 - 1, 5 * GIB, 150 * GIB, 5000 * 1024 ** 5];
  expect(sizes.map(formatBytes)).toEqual([
    '—',
    '—',
    '1023 B',
    '1.0 KB',
    '1.5 KB',
    '1024 KB',
    '5.0 GB',
    '150 GB',
    '5000 PB',
  ]);
  // Less than a minute is raised to "1m". 90,001 seconds are a day plus 3601 seconds, so "1d 1h",
  // with the minutes left out.
  expect([0, 59, 3600, 90_001].map(formatUptime)).toEqual(['—', '1m', '1h 0m', '1d 1h']);
  // The wrapper is needed because `map` also passes the index, which timeAgo would take for `now`.
  const ago = (seconds: number) => timeAgo(0, seconds * 1000);
  // 89 and 90 seconds lie on either side of a minute and a half, and so round to 1 and 2 minutes.
  expect([-5, 44, 89, 90, 3570, 5400, 29 * 86_400].map(ago)).toEqual([
    'just now',
    'just now',
    '1m ago',
    '2m ago',
    '1h ago',
    '2h ago',
    '29d ago',
  ]);
  const ahead = (seconds: number) => expiresIn(seconds * 1000, 0);
  expect([-9, 3570, 84_600, 86_400].map(ahead)).toEqual([
    'expires in 1m',
    'expires in 60m',
    'expires in 24h',
    'expires in 1d',
  ]);
});

it('tells the state of a machine and who may use it', () => {
  expect(statusLine(testMachine('a', { activeRuns: 2 }))).toBe('Online · 2 running');
  // statusLine passes no `now`, so this reads the real clock; any delay below 44 seconds still
  // gives "just now".
  expect(statusLine(testMachine('a', { online: false, lastSeenAt: Date.now() }))).toBe('Offline · last seen just now');
  const chosen = testMachine('a', { visibility: 'selected', memberIds: ['1', '2'], canManage: true });
  expect(accessLabel(chosen)).toBe('2 people');
  // The ids are still in the record, but without canManage their number isn't told.
  expect(accessLabel({ ...chosen, canManage: false })).toBe('Selected people');
});
