import { APP_NAME } from '../common/app-name';
import type { DesktopShell } from '../platform/shell';
import { type Addresses, addresses, type HostConfig } from './host-config';
import { startAfterExit } from './start-after-exit';
import { MIN_SIZE, THEME_COLORS } from './windows';

/** Shows why the application can't start, on its opening picture. Comes true when the person has had enough of that. */
export async function showStartFailure(
  shell: DesktopShell,
  { isDev, version, relaunch }: Omit<HostConfig, keyof Addresses>,
  reason: string,
): Promise<void> {
  await shell.start();
  await new Promise<void>((done) => {
    function startAgain(): Promise<never> {
      startAfterExit(relaunch);
      done();
      return new Promise(() => {});
    }
    // The page asks once by itself, and again for "Try again".
    let asked = 0;
    shell.handle({ 'app:bootstrap': () => (asked++ ? startAgain() : Promise.reject(new Error(reason))) }, {});
    const window = shell.openWindow({
      bounds: MIN_SIZE,
      minSize: MIN_SIZE,
      title: APP_NAME,
      background: THEME_COLORS.light,
      launch: { ...addresses({}), isDev, version, isPrimary: true, initialPath: null, initialTabs: null },
    });
    // By now it may well start, or there is a newer version that does.
    shell.on('second-instance', () => void startAgain());
    window.on('closed', done);
  });
}
