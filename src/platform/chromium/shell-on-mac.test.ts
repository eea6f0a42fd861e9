import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { DesktopShell } from '../shell';
import { type Bench, lookInside, setUpShell, windowAt } from '../testing/shell';
import { createShell } from './shell';

let bench: Bench;
let shell: DesktopShell;
beforeAll(async () => {
  bench = await setUpShell();
  shell = createShell(bench.options, 'darwin');
  await shell.start();
  shell.handle({}, {});
});
afterAll(() => bench.remove());

test('a click on the Dock brings the app to the front, and Cmd+Q quits it, although the browser gets both', async () => {
  const exit = vi.spyOn(process, 'exit').mockImplementation(() => undefined as never);
  const activated = vi.fn();
  const quits = vi.fn();
  shell.on('activate', activated);
  shell.on('before-quit', quits);
  shell.openWindow(windowAt('/first'));
  const { browser, pageAt } = await lookInside(bench);
  await pageAt('/first');
  const session = await browser.newBrowserCDPSession();

  // The browser's own answer to such a click.
  await session.send('Target.createTarget', { url: 'about:blank', newWindow: true });
  await vi.waitFor(() => expect(activated).toHaveBeenCalledOnce());
  expect(quits).not.toHaveBeenCalled();

  await session.send('Browser.close').catch(() => {});
  await vi.waitFor(() => expect(exit).toHaveBeenCalled());
  expect(quits).toHaveBeenCalledOnce();
});
