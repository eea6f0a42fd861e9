// @vitest-environment jsdom
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { initialState, type TabsAction, type TabsState, tabHref, tabsReducer, toPersisted } from './tabs';

/**
 * Builds the state through the reducer. Each opened tab becomes the active one and the next lands
 * to its right, so the tabs end up in the order of the list. Pins and the active tab are set
 * afterwards, as they would change where a new tab goes. An activeIndex outside the list throws.
 */
const start = (hrefs: string[], activeIndex = 0, pinned: boolean[] = []): TabsState => {
  const first = initialState({ initialPath: hrefs[0]!, initialTabs: null, persist: false });
  const opened = hrefs.slice(1).reduce((state, href) => tabsReducer(state, { type: 'open', href }), first);
  const tabs = opened.tabs.map((tab, i) => ({ ...tab, pinned: pinned[i] ?? false }));
  return { ...opened, tabs, activeId: tabs[activeIndex]!.id };
};
/**
 * Applies the actions from left to right, each to the result of the one before.
 */
const run = (state: TabsState, ...actions: TabsAction[]) => actions.reduce(tabsReducer, state);
const id = (state: TabsState, index: number) => state.tabs[index]!.id;
/** The open addresses, the active one in brackets. */
const show = (state: TabsState) =>
  state.tabs.map((tab) => (tab.id === state.activeId ? `[${tabHref(tab)}]` : tabHref(tab))).join(' ');

describe('the order and the active tab', () => {
  // Shared by the rows below, so the reducer must not change a state it is given. An id has to be
  // read from the same state that the row runs on.
  const three = start(['/a', '/b', '/c'], 1);
  const pinned = start(['/a', '/b', '/c'], 0, [true, true]);
  test.each<[string, TabsState, TabsAction, string]>([
    ['a new tab stands beside the active one', three, { type: 'open', href: '/n' }, '/a /b [/n] /c'],
    ['in the background', three, { type: 'open', href: '/n', background: true }, '/a [/b] /n /c'],
    ['behind the pinned ones', pinned, { type: 'open', href: '/n', background: true }, '[/a] /b /n /c'],
    ['closing the active one', three, { type: 'close', id: id(three, 1) }, '/a [/c]'],
    ['closing another', three, { type: 'close', id: id(three, 0) }, '[/b] /c'],
    ['closing a pinned one', pinned, { type: 'close', id: id(pinned, 0) }, '[/a] /b /c'],
    ['cycling wraps', three, { type: 'cycle', delta: 2 }, '[/a] /b /c'],
    ['backwards too', start(['/a', '/b', '/c']), { type: 'cycle', delta: -1 }, '/a /b [/c]'],
    ['the last tab', three, { type: 'activate-index', index: -1 }, '/a /b [/c]'],
    ['no such tab', three, { type: 'activate-index', index: 4 }, '/a [/b] /c'],
  ])('%s', (_name, state, action, expected) => {
    // With three tabs and the second active, a step of 2 goes from position 1 to 3 and wraps to 0;
    // a step of -1 from 0 wraps to 2. An index of -1 counts from the end, while 4 is past it and
    // changes nothing. Closing a pinned tab leaves it standing.
    expect(show(run(state, action))).toBe(expected);
  });

  test('closing the last in the list activates the new last; the very last leaves none', () => {
    const state = start(['/a', '/b'], 1);
    const one = run(state, { type: 'close', id: id(state, 1) });
    // There is no right neighbour to take over, so the left one does.
    expect(show(one)).toBe('[/a]');
    // Closing the very last tab doesn't add it to the closed ones: just "/b" from the step before
    // is listed.
    expect(run(one, { type: 'close', id: id(state, 0) })).toMatchObject({ tabs: [], activeId: '', closed: ['/b'] });
  });
});

test('the history of a tab: going on after going back drops what was ahead', () => {
  const state = start(['/a']);
  const tab = id(state, 0);
  const history = (...actions: TabsAction[]) => run(state, ...actions).tabs[0]!;
  const to = (href: string, replace?: boolean): TabsAction => ({ type: 'navigate', id: tab, href, replace });
  const back: TabsAction = { type: 'back', id: tab };
  // Two steps back from "/c" lead to index 0; going to "/d" then cuts off "/b" and "/c" and stands
  // at index 1.
  expect(history(to('/b'), to('/c'), back, back, to('/d'))).toMatchObject({ history: ['/a', '/d'], index: 1 });
  // Replacing swaps the entry at the index and adds none. Where the new address equals the entry
  // before it, as in the next case, the two become one instead of "/b" twice.
  expect(history(to('/b'), to('/c', true))).toMatchObject({ history: ['/a', '/c'], index: 1 });
  // A link to a place in the page that is open.
  expect(history(to('/b'), to('/b?at=1'), to('/b', true))).toMatchObject({ history: ['/a', '/b'], index: 1 });
  // toBe asks for the same object, not an equal one: back at the start, forward at the end, going
  // where the tab already is and reopening with nothing closed must all return the state
  // untouched.
  expect(run(state, back, { type: 'forward', id: tab }, to('/a'), { type: 'reopen' })).toBe(state);
  expect(run(state, { type: 'reload', id: 'gone' }, { type: 'close', id: 'gone' })).toBe(state);
});

test('the last twenty closed tabs come back, newest first', () => {
  let state = start(['/home']);
  for (let n = 1; n <= 21; n += 1) {
    state = run(state, { type: 'open', href: `/${n}` });
    // The tab just opened is the active one, so this closes it and "/home" is active again for the
    // next round.
    state = run(state, { type: 'close', id: state.activeId });
  }
  // 21 tabs were closed and 20 are kept, so "/1" has dropped out at the front; the newest, "/21",
  // is at the end.
  expect(state.closed).toHaveLength(20);
  expect(state.closed[0]).toBe('/2');
  const again = run(state, { type: 'reopen' });
  expect(show(again)).toBe('/home [/21]');
  // Reopening takes the entry off the list, so a second one would bring back "/20".
  expect(again.closed.at(-1)).toBe('/20');
});

describe('the start', () => {
  beforeEach(() => localStorage.clear());
  // Takes anything, so that malformed sets can be stored as well.
  const stored = (tabs: unknown) => localStorage.setItem('plove.desktop.tabs', JSON.stringify(tabs));
  const primary = { initialPath: null, initialTabs: null, persist: true };

  test.each<[string, unknown, string]>([
    ['the active one of three', { hrefs: ['/a', '/b', '/c'], activeIndex: 1, pinned: [] }, '[/b]'],
    ['a position past the end', { hrefs: ['/a', '/b', '/c'], activeIndex: 7, pinned: [] }, '[/c]'],
    ['no position: the pinned one is first', { hrefs: ['/a', '/b'], pinned: [false, true] }, '[/b]'],
    ['no tabs', { hrefs: [], activeIndex: 0, pinned: [] }, '[/dashboard]'],
    ['not a tab set', { hrefs: [null, 3] }, '[/dashboard]'],
    ['something else', 'text', '[/dashboard]'],
  ])('the primary window goes on where it was: %s', (_name, tabs, expected) => {
    // Just one tab comes back, the active one. Position 7 of three is brought down to the last,
    // "/c"; without a position the first counts, after pinned tabs have been moved ahead.
    stored(tabs);
    expect(show(initialState(primary))).toBe(expected);
  });

  test('what a window was opened for comes before the stored set; other windows never read it', () => {
    stored({ hrefs: ['/stored'], activeIndex: 0, pinned: [] });
    const initialTabs = toPersisted(start(['/x', '/y'], 1));
    // Three ranks, one per line: a path beats the stored set, a handed-over set beats the path,
    // and without persist the stored set is ignored.
    expect(show(initialState({ ...primary, initialPath: '/room/1' }))).toBe('[/room/1]');
    expect(show(initialState({ initialPath: '/room/1', initialTabs, persist: false }))).toBe('[/y]');
    expect(show(initialState({ ...primary, persist: false }))).toBe('[/dashboard]');
  });

  test('a set of somebody else is left alone; an older one, which names nobody, counts', () => {
    const set = { hrefs: ['/room/1'], activeIndex: 0, pinned: [] };
    stored({ ...set, userId: 'ann' });
    expect(show(initialState({ ...primary, userId: 'ann' }))).toBe('[/room/1]');
    expect(show(initialState({ ...primary, userId: 'ben' }))).toBe('[/dashboard]');
    const initialTabs = { ...set, userId: 'ann' };
    // The owner is checked for a handed-over set too, not just for the stored one.
    expect(show(initialState({ initialPath: null, initialTabs, persist: false, userId: 'ben' }))).toBe('[/dashboard]');
    stored(set);
    expect(show(initialState({ ...primary, userId: 'ben' }))).toBe('[/room/1]');
  });

  test('unreadable storage starts at home', () => {
    localStorage.setItem('plove.desktop.tabs', '{');
    expect(show(initialState(primary))).toBe('[/dashboard]');
    // Here the reading itself throws, where above it was the parsing; both have to end at the
    // default tab.
    vi.spyOn(Storage.prototype, 'getItem').mockImplementation(() => {
      throw new Error('denied');
    });
    expect(show(initialState(primary))).toBe('[/dashboard]');
    vi.restoreAllMocks();
  });
});
