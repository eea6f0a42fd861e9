import type { MessageBus } from 'dbus-native';
import type { TrayState } from '../shell';
import type { SessionBus } from './session-bus';
import { MENU_PATH, trayMenu } from './tray-menu';

const ITEM_PATH = '/StatusNotifierItem';
const WATCHER = 'org.kde.StatusNotifierWatcher';
const WATCHER_PATH = '/StatusNotifierWatcher';
const DBUS = 'org.freedesktop.DBus';

interface Icon {
  show(state: TrayState): Promise<boolean>;
  remove(): Promise<void>;
}

async function createIcon(bus: MessageBus, { name, appId }: { name: string; appId: string }): Promise<Icon> {
  const dbus = await import('dbus-native');
  const menu = trayMenu(dbus);
  let state: TrayState = { icon: '', tooltip: '', menu: [] };

  const item = dbus.defineInterface({
    name: 'org.kde.StatusNotifierItem',
    methods: {
      Activate: {
        in: { x: 'i', y: 'i' },
        handler: () => {
          state.onClick?.();
          return null;
        },
      },
      SecondaryActivate: { in: { x: 'i', y: 'i' }, handler: () => null },
      ContextMenu: { in: { x: 'i', y: 'i' }, handler: () => null },
      Scroll: { in: { delta: 'i', orientation: 's' }, handler: () => null },
    },
    properties: {
      Category: { type: 's', access: 'read', value: 'ApplicationStatus' },
      Id: { type: 's', access: 'read', value: appId },
      Title: { type: 's', access: 'read', value: name },
      Status: { type: 's', access: 'read', value: 'Active' },
      WindowId: { type: 'i', access: 'read', value: 0 },
      IconThemePath: { type: 's', access: 'read', value: '' },
      // Desktops take the path of a picture for the name of an icon.
      IconName: { type: 's', access: 'read', get: () => state.icon },
      IconPixmap: { type: 'a(iiay)', access: 'read', value: [] },
      ToolTip: { type: '(sa(iiay)ss)', access: 'read', get: () => ['', [], state.tooltip, ''] },
      ItemIsMenu: { type: 'b', access: 'read', value: false },
      Menu: { type: 'o', access: 'read', value: MENU_PATH },
    },
    signals: { NewIcon: {}, NewToolTip: {}, NewTitle: {}, NewStatus: { args: { status: 's' } } },
  });

  const exported = [await bus.export(ITEM_PATH, item), await bus.export(MENU_PATH, menu.definition)];
  const busName = await bus.ownName(`org.kde.StatusNotifierItem-${process.pid}-1`);

  /** Whether the desktop knows the icon. It is told once, since some draw an icon anew for each time. */
  let isShown = false;

  /** False when nothing on this desktop would show the icon. */
  async function register(): Promise<boolean> {
    const watcher = { destination: WATCHER, path: WATCHER_PATH };
    try {
      await bus.invoke({
        ...watcher,
        interface: WATCHER,
        member: 'RegisterStatusNotifierItem',
        signature: 's',
        body: [busName.name],
      });
      const hasHost = await bus.invoke<boolean>({
        ...watcher,
        interface: `${DBUS}.Properties`,
        member: 'Get',
        signature: 'ss',
        body: [WATCHER, 'IsStatusNotifierHostRegistered'],
      });
      return hasHost !== false;
    } catch {
      return false;
    }
  }

  // A desktop panel that was restarted doesn't know the icon any more.
  const rule = `type='signal',sender='${DBUS}',member='NameOwnerChanged',arg0='${WATCHER}'`;
  const restarts = await bus.watch(rule);
  const onOwner = ([changed, , owner]: [string, string, string]) => {
    if (changed !== WATCHER) return;
    isShown = false;
    if (owner) void show();
  };
  async function show(): Promise<boolean> {
    isShown ||= await register();
    return isShown;
  }
  const ownerSignal = bus.mangle('/org/freedesktop/DBus', DBUS, 'NameOwnerChanged');
  bus.signals.on(ownerSignal, onOwner);

  return {
    show(next: TrayState) {
      const before = state;
      state = next;
      menu.setItems(next.menu);
      if (next.icon !== before.icon) item.emit.NewIcon?.();
      if (next.tooltip !== before.tooltip) item.emit.NewToolTip?.();
      return show();
    },
    async remove() {
      bus.signals.off(ownerSignal, onOwner);
      await Promise.all([...exported, restarts].map((held) => held.remove()));
      await busName.release();
    },
  };
}

/** The application's icon in the desktop's tray. */
export function createTrayIcon(sessionBus: SessionBus, application: { name: string; appId: string }) {
  let icon: Icon | null = null;
  let last: Promise<unknown> = Promise.resolve();

  async function apply(state: TrayState | null): Promise<boolean> {
    if (!state) {
      await icon?.remove();
      icon = null;
      return false;
    }
    if (!icon) {
      const bus = await sessionBus();
      if (!bus) return false;
      icon = await createIcon(bus, application);
    }
    return icon.show(state);
  }

  /** Shows, changes or (null) removes the icon, one after the other. False when the desktop shows none. */
  return (state: TrayState | null): Promise<boolean> => {
    const done = last.then(() => apply(state)).catch(() => false);
    last = done;
    return done;
  };
}
