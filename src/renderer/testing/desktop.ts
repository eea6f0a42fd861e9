import { vi } from 'vitest';
import type { LaunchConfig, PloveDesktop } from '../../common/desktop';

/** Nothing answers here. At the usual port the Nuvra of whoever runs the tests would. */
const server = 'http://127.0.0.1:1';

const launch: LaunchConfig = {
  serverUrl: server,
  webUrl: server,
  isDev: false,
  version: '0.0.0',
  isPrimary: true,
  initialPath: null,
  initialTabs: null,
};

/**
 * Puts a bridge into the page that answers nothing, but for the members given. Call it before importing any module of
 * the pages: they read the bridge as they load.
 */
export function installDesktop(members: Record<string, unknown> = {}): PloveDesktop {
  const silent = (given: Record<string, unknown>): unknown =>
    new Proxy(given, {
      get(target, name: string) {
        if (name in target || name === 'then') return target[name];
        const group = ['auth', 'settings', 'find', 'worker', 'updates', 'offline'].includes(name);
        target[name] = group ? silent({}) : vi.fn(name.startsWith('on') ? () => () => {} : async () => null);
        return target[name];
      },
    });
  const desktop = silent({ platform: 'linux', launch, ...members }) as PloveDesktop;
  window.ploveDesktop = desktop;
  return desktop;
}
