import type { SessionBus } from './session-bus';

/** Shows a number on the application's icon, on the docks that know this signal. */
export async function setBadge(sessionBus: SessionBus, appId: string, count: number): Promise<void> {
  const bus = await sessionBus();
  if (!bus) return;
  const { Variant } = await import('dbus-native');
  bus.sendSignal('/app/nuvra/badge', 'com.canonical.Unity.LauncherEntry', 'Update', 'sa{sv}', [
    `application://${appId}.desktop`,
    { count: new Variant('x', count), 'count-visible': new Variant('b', count > 0) },
  ]);
}
