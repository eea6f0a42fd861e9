import { expect, test, vi } from 'vitest';
import type { DesktopSettings, SessionSummary, WorkerStatus } from '../common/desktop';
import type { Auth } from './auth';
import type { Hub } from './hub';
import type { LocalWorker } from './local-worker';
import { FakeShell } from './testing/fake-shell';
import { createTray, workerLine } from './tray';

const run = { roomId: 'r', agentId: 'a' };

function setUp(given: { signedIn?: boolean; sessions?: SessionSummary[]; worker?: WorkerStatus } = {}) {
  const { signedIn = true, sessions = [], worker = { state: 'connected', activeRuns: [] } } = given;
  const shell = new FakeShell();
  let settings = { localAgentsEnabled: true, runInBackground: true, openAtLogin: true } as DesktopSettings;
  const localWorker = { getWorkerStatus: () => worker, onWorkerStatus: vi.fn() };
  const hub = {
    getSessionSummaries: () => sessions,
    pendingApprovalCount: () => sessions.reduce((sum, session) => sum + session.pendingApprovals, 0),
    onHubChange: vi.fn(),
  };
  const updateSettings = (patch: object) => {
    settings = { ...settings, ...patch };
    return settings;
  };
  const opened: string[] = [];
  const tray = createTray({
    resources: '/resources',
    shell,
    auth: { getAuth: () => (signedIn ? {} : null) } as Auth,
    settings: { getSettings: () => settings },
    changeSettings: async (patch) => updateSettings(patch),
    localWorker: localWorker as unknown as LocalWorker,
    hub: hub as unknown as Hub,
    windows: { openPage: (href) => opened.push(href), focusPrimary: () => opened.push('front') },
  });
  tray.applyBackgroundSettings();
  const labels = () => shell.tray?.menu.map((item) => (item.separator ? '—' : item.label));
  return { shell, tray, hub, updateSettings, opened, labels };
}

const session = (id: string, workingAgents: number, pendingApprovals = 0) => ({
  ...{ id, name: `Room ${id}`, workingAgents, pendingApprovals },
});

test.each<[WorkerStatus['state'], number, string]>([
  ['connected', 2, '2 local agents running'],
  ['connected', 1, '1 local agent running'],
  ['connected', 0, 'Local agents ready'],
  ['connecting', 0, 'Local agents reconnecting…'],
  ['disconnected', 1, 'Local agents reconnecting…'],
  ['error', 0, 'Local agents offline'],
  ['off', 0, 'Local agents off'],
])('a worker that is %s with %i runs', (state, runs, line) => {
  expect(workerLine({ state, activeRuns: Array(runs).fill(run) })).toBe(line);
});

test('the menu offers what fits the sign-in and the rooms', () => {
  expect(setUp({ signedIn: false }).labels()).toEqual(['Open Nuvra', '—', 'Quit Nuvra']);

  const sessions = [
    session('idle', 0),
    session('both', 2, 1),
    ...Array.from({ length: 9 }, (_, i) => session(`${i}`, 1)),
  ];
  const { shell, opened, labels } = setUp({ sessions });
  expect(labels()).toEqual([
    ...['Open Nuvra', 'New Session', '—', 'Local agents ready', '1 approval waiting', '—', 'Active sessions'],
    'Room both — needs approval',
    ...Array.from({ length: 7 }, (_, i) => `Room ${i} — 1 working`),
    ...['—', 'Pause Local Agents', 'Preferences…', '—', 'Quit Nuvra'],
  ]);
  expect(shell.tray?.tooltip).toBe('Nuvra — Local agents ready · 1 waiting');
  expect(shell.loginItem).toBe(true);
  for (const label of ['Open', 'New', 'Room both', 'Preferences']) shell.trayItem(label)?.onSelect?.();
  expect(opened).toEqual(['front', '/dashboard?compose=1', '/room/both', '/preferences']);
});

test('the icon exists exactly while the application may run without a window', async () => {
  const { shell, tray, hub, updateSettings } = setUp();
  expect(await tray.isShown()).toBe(true);
  tray.watchTrayInputs();
  updateSettings({ runInBackground: false });
  tray.applyBackgroundSettings();
  hub.onHubChange.mock.calls[0]![0]();
  expect([shell.tray, await tray.isShown()]).toEqual([null, false]);
  updateSettings({ runInBackground: true });
  tray.applyBackgroundSettings();
  expect(shell.tray).not.toBeNull();
});
