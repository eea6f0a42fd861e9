/*
 * Runs the notice and tray code over a real message bus: a broker inside the test process, with
 * two clients on it. `desktop` plays the desktop's side and exports the services a real one would
 * offer, while `bus` is handed to the code under test. The helpers export a service, take its
 * well-known name and record what reaches it, so a test checks both what was sent and what comes
 * back from signals and calls. Broker and clients are made anew for each test, so no name or icon
 * carries over.
 */
import { createBroker, createClient, type DBusBroker, defineInterface, type MessageBus, Variant } from 'dbus-native';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createNotices } from './notices';
import { type SessionBus, sessionBus } from './session-bus';
import { createTrayIcon } from './tray';

const application = { name: 'Nuvra', appId: 'app.nuvra.desktop' };
let broker: DBusBroker;
let desktop: MessageBus;
let bus: SessionBus;
let address: string;

beforeEach(async () => {
  broker = createBroker();
  // The address is known only once the broker listens, and both clients need it, so this comes
  // first.
  address = await new Promise<string>((done, fail) => broker.listen((error, at) => (error ? fail(error) : done(at))));
  desktop = createClient({ busAddress: address, plainValues: true });
  bus = sessionBus({ DBUS_SESSION_BUS_ADDRESS: address });
});

afterEach(async () => {
  // `bus()` may yield no connection, hence the `?.`; both clients close before the broker they
  // hang on.
  await (await bus())?.close();
  await desktop.close();
  broker.close();
});

/** A notification service that keeps what it is asked to show. */
async function showNotices(capabilities: string[]) {
  const shown: unknown[][] = [];
  const service = defineInterface({
    name: 'org.freedesktop.Notifications',
    methods: {
      GetCapabilities: { out: { capabilities: 'as' }, handler: () => capabilities },
      Notify: {
        in: { app: 's', replaces: 'u', icon: 's', title: 's', body: 's', actions: 'as', hints: 'a{sv}', time: 'i' },
        out: { id: 'u' },
        // `push` returns the new length, which becomes the notice's id: the first gets 1, the
        // second 2. The signals in the test rely on these ids.
        handler: ({ title, body, actions, hints }) => shown.push([title, body, actions, hints]),
      },
    },
    signals: { ActionInvoked: { args: { id: 'u', action: 's' } }, NotificationClosed: { args: { id: 'u', why: 'u' } } },
  });
  // Exported before the name is taken, so whoever sees the name also finds the object.
  await desktop.export('/org/freedesktop/Notifications', service);
  await desktop.ownName('org.freedesktop.Notifications');
  return { shown, emit: service.emit };
}

test('a notice is shown as plain text and a click on it comes back', async () => {
  const { shown, emit } = await showNotices(['actions', 'body-markup']);
  const notices = createNotices(bus, application);
  const clicked: string[] = [];
  expect(await notices.canNotify()).toBe(true);
  await notices.notify({ title: 'Bolt & co', body: 'a < b', silent: true, onClick: () => clicked.push('first') });
  await notices.notify({ title: 'Second', body: '', silent: false, onClick: () => clicked.push('second') });
  // Only the body is escaped, as the service announced `body-markup`: `a < b` becomes `a &lt; b`,
  // while the `&` in the title stays.
  expect(shown[0]).toEqual([
    'Bolt & co',
    'a &lt; b',
    ['default', 'Open'],
    { 'desktop-entry': application.appId, urgency: 1, 'suppress-sound': true },
  ]);
  // Notice 1 is closed before its click arrives, so that click must be dropped. Had it counted,
  // `clicked` would hold `first` too and never equal `['second']`.
  emit.NotificationClosed?.(1, 2);
  emit.ActionInvoked?.(1, 'default');
  emit.ActionInvoked?.(2, 'default');
  await vi.waitFor(() => expect(clicked).toEqual(['second']));
});

/** A tray that takes icons and operates them as a desktop does. */
async function showTray() {
  const items: string[] = [];
  const watcher = defineInterface({
    name: 'org.kde.StatusNotifierWatcher',
    methods: {
      RegisterStatusNotifierItem: {
        in: { service: 's' },
        handler: ({ service }: { service: string }) => {
          items.push(service);
          return null;
        },
      },
    },
    properties: { IsStatusNotifierHostRegistered: { type: 'b', access: 'read', value: true } },
  });
  await desktop.export('/StatusNotifierWatcher', watcher);
  const name = await desktop.ownName('org.kde.StatusNotifierWatcher');
  // Looks up the latest registered icon when called, so it needs a `setTray` that has succeeded
  // before.
  const menu = () => desktop.proxy(items.at(-1)!, '/MenuBar', { interface: 'com.canonical.dbusmenu' });
  return { items, name, menu };
}

/**
 * An entry's id, its properties and its children, typed one level deep.
 */
type Layout = [number, Record<string, unknown>, [number, Record<string, unknown>][]];

test('the tray icon carries its menu, and a late click never hits an entry of a newer menu', async () => {
  const tray = await showTray();
  const setTray = createTrayIcon(bus, application);
  const chosen: string[] = [];
  const item = (label: string) => ({ label, onSelect: () => void chosen.push(label) });
  const state = { icon: '/icons/tray.png', tooltip: 'Nuvra', onClick: () => void chosen.push('icon') };
  const paused = { label: 'Local agents off', enabled: false, onSelect: () => void chosen.push('disabled') };
  expect(await setTray({ ...state, menu: [item('Open_it'), { separator: true }, paused] })).toBe(true);

  const menu = await tray.menu();
  const none = new Variant('i', 0);
  // Asks for everything below the root, entry 0, with no limit on depth.
  const [, layout] = (await menu.GetLayout(0, -1, [])) as [number, Layout];
  // A single underscore in a label marks an access key in this menu protocol, so `Open_it` has to
  // travel as `Open__it`.
  expect(layout[2].map(([, properties]) => properties)).toEqual([
    { label: 'Open__it', enabled: true },
    { type: 'separator' },
    { label: 'Local agents off', enabled: false },
  ]);
  const [openId, , pausedId] = layout[2].map(([id]) => id);
  await menu.Event(openId, 'clicked', none, 0);
  await menu.Event(pausedId, 'clicked', none, 0);
  await setTray({ ...state, menu: [item('Quit')] });
  // `openId` belongs to the replaced menu. Were ids given by position, this click would choose
  // `Quit`.
  await menu.Event(openId, 'clicked', none, 0);
  await desktop.invoke({
    destination: tray.items[0],
    path: '/StatusNotifierItem',
    interface: 'org.kde.StatusNotifierItem',
    member: 'Activate',
    signature: 'ii',
    body: [0, 0],
  });
  // One `Open_it` although it was clicked twice, and no `disabled` although that entry was sent a
  // click.
  expect(chosen).toEqual(['Open_it', 'icon']);

  // A panel that starts anew is told of the icon again.
  await tray.name.release();
  await desktop.ownName('org.kde.StatusNotifierWatcher');
  await vi.waitFor(() => expect(tray.items).toHaveLength(2));
  await setTray(null);
  // Removing the icon must also give up the bus name it was registered under.
  expect(await desktop.nameHasOwner(tray.items[0]!)).toBe(false);
  expect(await setTray({ ...state, menu: [] })).toBe(true);
});

test('a desktop that offers neither answers false and harms nothing', async () => {
  // A bus on which nobody owns the services, no address at all, and an address where nothing
  // listens. Each must answer false; a rejection would fail the test.
  const bare = [bus, sessionBus({}), sessionBus({ DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' })];
  for (const session of bare) {
    const notices = createNotices(session, application);
    expect(await notices.canNotify()).toBe(false);
    expect(await notices.notify({ title: 'a', body: 'b', silent: false })).toBe(false);
    expect(await createTrayIcon(session, application)({ icon: '', tooltip: '', menu: [] })).toBe(false);
  }
});
