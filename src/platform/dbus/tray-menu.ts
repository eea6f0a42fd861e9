import type { DefinedInterface, Variant } from 'dbus-native';
import type { MenuItem } from '../shell';

export const MENU_PATH = '/MenuBar';

type Properties = Record<string, Variant>;
type Layout = [id: number, properties: Properties, children: Variant[]];

/** What the person sees of a menu; a change elsewhere needs no new menu, which would close the open one. */
const looks = (items: MenuItem[]) =>
  JSON.stringify(items.map(({ label, separator, enabled }) => [label, separator, enabled]));

/** The menu of the tray icon, as the desktop reads and operates it. */
export function trayMenu({ defineInterface, Variant: Typed }: typeof import('dbus-native')) {
  let items: MenuItem[] = [];
  let revision = 0;
  /** Numbers are never used twice: a click on an entry of an earlier menu must not hit another one. */
  let firstId = 1;

  function propertiesOf({ label = '', separator, enabled = true }: MenuItem): Properties {
    if (separator) return { type: new Typed('s', 'separator') };
    // A single underscore would mark a letter.
    return { label: new Typed('s', label.replaceAll('_', '__')), enabled: new Typed('b', enabled) };
  }

  const itemOf = (id: number) => items[id - firstId];
  const rootProperties = (): Properties => ({ 'children-display': new Typed('s', 'submenu') });

  function layout(parent: number): Layout {
    if (parent !== 0) return [parent, propertiesOf(itemOf(parent) ?? {}), []];
    const children = items.map((item, i) => new Typed('(ia{sv}av)', [firstId + i, propertiesOf(item), []]));
    return [0, rootProperties(), children];
  }

  const clicked = (id: number, event: string) => {
    const item = itemOf(id);
    if (event === 'clicked' && item && item.enabled !== false) item.onSelect?.();
  };

  const definition: DefinedInterface = defineInterface({
    name: 'com.canonical.dbusmenu',
    methods: {
      GetLayout: {
        in: { parentId: 'i', recursionDepth: 'i', propertyNames: 'as' },
        out: { revision: 'u', layout: '(ia{sv}av)' },
        handler: ({ parentId }) => ({ revision, layout: layout(parentId) }),
      },
      GetGroupProperties: {
        in: { ids: 'ai', propertyNames: 'as' },
        out: { properties: 'a(ia{sv})' },
        handler: ({ ids }: { ids: number[] }) => {
          const wanted = ids.length ? ids : items.map((_, i) => firstId + i);
          return wanted.flatMap((id) => {
            const item = itemOf(id);
            if (id === 0) return [[0, rootProperties()]];
            return item ? [[id, propertiesOf(item)]] : [];
          });
        },
      },
      GetProperty: {
        in: { id: 'i', name: 's' },
        out: { value: 'v' },
        handler: ({ id, name }: { id: number; name: string }) =>
          propertiesOf(itemOf(id) ?? {})[name] ?? new Typed('s', ''),
      },
      Event: {
        in: { id: 'i', eventId: 's', data: 'v', timestamp: 'u' },
        handler: ({ id, eventId }) => {
          clicked(id, eventId);
          return null;
        },
      },
      EventGroup: {
        in: { events: 'a(isvu)' },
        out: { idErrors: 'ai' },
        handler: ({ events }: { events: [number, string][] }) => {
          for (const [id, event] of events) clicked(id, event);
          return [];
        },
      },
      AboutToShow: { in: { id: 'i' }, out: { needUpdate: 'b' }, handler: () => false },
      AboutToShowGroup: {
        in: { ids: 'ai' },
        out: { updatesNeeded: 'ai', idErrors: 'ai' },
        handler: () => ({ updatesNeeded: [], idErrors: [] }),
      },
    },
    properties: {
      Version: { type: 'u', access: 'read', value: 3 },
      TextDirection: { type: 's', access: 'read', value: 'ltr' },
      Status: { type: 's', access: 'read', value: 'normal' },
      IconThemePath: { type: 'as', access: 'read', value: [] },
    },
    signals: { LayoutUpdated: { args: { revision: 'u', parent: 'i' } } },
  });

  return {
    definition,
    setItems(next: MenuItem[]): void {
      const changed = looks(next) !== looks(items);
      if (changed) firstId += items.length;
      items = next;
      if (!changed) return;
      revision += 1;
      definition.emit.LayoutUpdated?.(revision, 0);
    },
  };
}
