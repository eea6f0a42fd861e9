import type { MessageBus } from 'dbus-native';
import type { NativeNotice } from '../shell';
import type { SessionBus } from './session-bus';

const NAME = 'org.freedesktop.Notifications';
const PATH = '/org/freedesktop/Notifications';
const call = (member: string) => ({ destination: NAME, path: PATH, interface: NAME, member });

const MARKUP: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' };

interface Notices {
  bus: MessageBus;
  /** Some desktops read the text as markup. */
  textOf(text: string): string;
  clicks: Map<number, () => void>;
}

async function connect(bus: MessageBus | null): Promise<Notices | null> {
  if (!bus) return null;
  const abilities = await bus.invoke<string[]>(call('GetCapabilities'));
  const readsMarkup = abilities.includes('body-markup');
  const clicks = new Map<number, () => void>();
  await bus.watch(`type='signal',interface='${NAME}',path='${PATH}'`);
  bus.signals.on(bus.mangle(PATH, NAME, 'ActionInvoked'), ([id]: [number]) => clicks.get(id)?.());
  bus.signals.on(bus.mangle(PATH, NAME, 'NotificationClosed'), ([id]: [number]) => clicks.delete(id));
  const textOf = (text: string) => (readsMarkup ? text.replace(/[&<>]/g, (character) => MARKUP[character]!) : text);
  return { bus, textOf, clicks };
}

/** The notices of the desktop. Where it shows none, everything here answers false. */
export function createNotices(sessionBus: SessionBus, { name, appId }: { name: string; appId: string }) {
  let connected: Notices | null = null;

  /** Asked again as long as nobody answers: some desktops start the service late. */
  async function notices(): Promise<Notices | null> {
    connected ??= await sessionBus()
      .then(connect)
      .catch(() => null);
    return connected;
  }

  return {
    canNotify: async () => (await notices()) !== null,

    async notify({ title, body, silent, onClick }: NativeNotice): Promise<boolean> {
      const service = await notices();
      if (!service) return false;
      const { Variant } = await import('dbus-native');
      const hints = {
        'desktop-entry': new Variant('s', appId),
        urgency: new Variant('y', 1),
        'suppress-sound': new Variant('b', silent),
      };
      const actions = onClick ? ['default', 'Open'] : [];
      try {
        const id = await service.bus.invoke<number>({
          ...call('Notify'),
          signature: 'susssasa{sv}i',
          body: [name, 0, '', title, service.textOf(body), actions, hints, -1],
        });
        if (onClick) service.clicks.set(id, onClick);
        return true;
      } catch {
        return false;
      }
    },
  };
}
