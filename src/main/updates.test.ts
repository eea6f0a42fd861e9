import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { broadcastTo } from './broadcast';
import { FakeShell } from './testing/fake-shell';
import { createUpdates, isNewer } from './updates';

let shell: FakeShell;
const facility = { check: vi.fn(), download: vi.fn(), installOnExit: vi.fn() };
const config = {
  updateUrl: 'https://feed.example.com',
  webUrl: 'https://web.example.com',
  version: '1.2.0',
  isDev: false,
  isClone: false,
};

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  shell = new FakeShell();
  facility.check.mockResolvedValue({ version: '1.10.0' });
  facility.download.mockResolvedValue(undefined);
  facility.installOnExit.mockResolvedValue(undefined);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.resetAllMocks();
});

const setUp = (changed: object = {}, inPlace = true) =>
  createUpdates({ config: { ...config, ...changed }, shell, broadcast: broadcastTo(shell), facility, inPlace });
const settle = () => vi.advanceTimersByTimeAsync(1);
const lastBox = () => shell.boxes.at(-1);

test('versions are compared by their numbers', () => {
  const newer = [
    ['1.10.0', '1.9.9'],
    ['2.0.0', '2.0.0-beta.2'],
    ['2.0.0-beta.10', '2.0.0-beta.9'],
    ['1.2.1', '1.2.0'],
  ] as const;
  for (const [a, b] of newer) expect([isNewer(a, b), isNewer(b, a), isNewer(a, a)]).toEqual([true, false, false]);
});

test('a newer version is loaded in the background and installed at the next quit', async () => {
  const page = shell.openWindow({ bounds: { width: 1, height: 1 } } as never);
  const updates = setUp();
  await updates.installAtQuit();
  updates.initAutoUpdates();
  await settle();
  const ready = { version: '1.10.0', mode: 'install' };
  expect(updates.readyUpdate()).toEqual(ready);
  await vi.advanceTimersByTimeAsync(4 * 60 * 60_000);
  expect([facility.check, facility.download].map((call) => call.mock.calls.length)).toEqual([2, 1]);
  expect(page.pushed('update:ready')).toEqual([ready]);
  await updates.installAtQuit();
  expect(facility.installOnExit.mock.calls).toEqual([[{ restart: false }]]);
});

test.each([
  ['a clone of the sources', { isClone: true }],
  ['a development run', { isDev: true }],
  ['a build without a feed', { updateUrl: '' }],
])('%s never looks for updates', async (_, changed) => {
  const updates = setUp(changed);
  updates.initAutoUpdates();
  await updates.checkForUpdatesInteractive();
  expect(facility.check).not.toHaveBeenCalled();
  expect(lastBox()).toMatchObject({ message: "Updates aren't enabled for this build.", detail: 'Nuvra 1.2.0' });
});

test('the check of the menu says what it found', async () => {
  const updates = setUp();
  await updates.checkForUpdatesInteractive();
  expect(lastBox()?.message).toBe('Nuvra 1.10.0 is downloading.');
  for (const found of [{ version: '1.2.0' }, { version: '1.1.9' }, null]) {
    facility.check.mockResolvedValue(found);
    await updates.checkForUpdatesInteractive();
    expect(lastBox()?.message).toBe("You're up to date.");
  }
  facility.check.mockRejectedValue(new Error('The update folder can not be reached.'));
  await updates.checkForUpdatesInteractive();
  expect(lastBox()).toMatchObject({
    ...{ kind: 'warning', message: "Couldn't check for updates.", detail: 'The update folder can not be reached.' },
  });
});

test('a build that can not replace itself sends the person to the download', async () => {
  const updates = setUp({}, false);
  updates.initAutoUpdates();
  await settle();
  expect(facility.download).not.toHaveBeenCalled();
  expect(updates.readyUpdate()).toEqual({ version: '1.10.0', mode: 'download' });
  await updates.installUpdate();
  shell.answerToBox = 1;
  await updates.checkForUpdatesInteractive();
  expect(lastBox()).toMatchObject({ message: 'Nuvra 1.10.0 is available.', buttons: ['Download', 'Later'] });
  expect(shell.external).toHaveLength(1);
  await updates.installAtQuit();
  expect(facility.installOnExit).not.toHaveBeenCalled();
});

test('a restart into the update that fails or never comes offers the download once', async () => {
  const updates = setUp();
  updates.initAutoUpdates();
  await settle();
  facility.installOnExit.mockRejectedValue(new Error('The folder is read-only.'));
  await updates.installUpdate();
  await vi.advanceTimersByTimeAsync(12_000);
  expect(shell.boxes.map((box) => box.message)).toEqual(["Nuvra couldn't install the update."]);
  expect(shell.ended).toBe(false);

  facility.installOnExit.mockResolvedValue(undefined);
  shell.quit = vi.fn();
  await updates.installUpdate();
  await updates.installAtQuit();
  expect(facility.installOnExit.mock.calls.at(-1)).toEqual([{ restart: true }]);
  expect(shell.quit).toHaveBeenCalledOnce();
  await vi.advanceTimersByTimeAsync(12_000);
  expect(lastBox()?.message).toBe("Nuvra didn't restart into the update.");
});
