// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installDesktop } from '../../testing/desktop';

const openExternal = vi.fn(async () => {});
installDesktop({ openExternal });

const drawn: string[] = [];
let broken = false;
let isLost = false;
vi.mock('../routes', async (original) => {
  const routes = await original<typeof import('../routes')>();
  const { useTabNav } = await import('../../api/tab-nav');
  const { Link, useHardNavigate, useReadSearch } = await import('../../navigation/router');
  const { useLayerHost } = await import('../../lib/layers');
  const { createPortal } = await import('react-dom');
  const { DeadEnd } = await import('../../kit/dead-end');
  function Page() {
    const { href, tabId } = useTabNav();
    const readSearch = useReadSearch();
    const hard = useHardNavigate();
    const [count, setCount] = useState(0);
    drawn.push(href);
    if (broken) throw new Error('No such room');
    return (
      <>
        {isLost && <DeadEnd reason="Session stopped" />}
        <h1>
          {href} {count}
        </h1>
        <button type="button" onClick={() => setCount((n) => n + 1)}>
          count
        </button>
        <button type="button" onClick={() => hard(href)}>
          afresh
        </button>
        <button type="button" onClick={() => setCount(Number(readSearch().get('n')))}>
          read
        </button>
        <Link href="/room/2?n=7">room 2</Link>
        <Link href="/room/1?n=7" replace>
          query
        </Link>
        <Link href="HTTPS://example.com" target="_blank">
          outside
        </Link>
        <Link href="/wall" target="_blank">
          blank
        </Link>
        {createPortal(<p>dialog of {tabId}</p>, useLayerHost())}
      </>
    );
  }
  const route = { ...routes.ROUTES[0]!, pattern: '/room/:id', component: Page };
  return {
    ...routes,
    matchRoute: (pathname: string) => {
      const match = routes.matchRoute(pathname);
      return match.route.redirect ? match : { route, params: match.params };
    },
  };
});
const { TabView } = await import('./tab-views');
const { activeTab, tabHref, useTabs } = await import('./tabs');

let tabs: ReturnType<typeof useTabs>;
const openWindow = vi.fn();
function Window({ path }: { path: string }) {
  tabs = useTabs({ initialPath: path, initialTabs: null, persist: false }, () => {});
  const [state, dispatch] = tabs;
  const [openTab] = useState(() => (href: string, options?: { background?: boolean }) => {
    dispatch({ type: 'open', href, background: options?.background });
  });
  return state.tabs.map((tab) => (
    <TabView
      key={tab.id}
      tab={tab}
      active={tab === activeTab(state)}
      dispatch={dispatch}
      openTab={openTab}
      openWindow={openWindow}
    />
  ));
}
const click = (name: string, init?: MouseEventInit) => fireEvent.click(screen.getByText(name), init);
const title = () => screen.getByRole('heading').textContent;
const shape = () => tabs[2]().tabs.map((tab) => `${tabHref(tab)}${tab === activeTab(tabs[2]()) ? '*' : ''}`);

beforeEach(() => {
  broken = false;
  isLost = false;
  drawn.length = 0;
});
afterEach(cleanup);

test('another query keeps the screen; another id, a reload and a hard navigation start it over', () => {
  render(<Window path="/room/1" />);
  click('count');
  click('query');
  expect(title()).toBe('/room/1?n=7 1');
  click('read');
  expect(title()).toBe('/room/1?n=7 7');
  click('afresh');
  expect(title()).toBe('/room/1?n=7 0');
  click('count');
  click('room 2');
  expect(title()).toBe('/room/2?n=7 0');
  expect(tabs[2]().tabs[0]!.history).toEqual(['/room/1?n=7', '/room/2?n=7']);
});

test('a page that couldn’t be shown is tried again by whoever chooses it again; one that is shown stays as it is', () => {
  isLost = true;
  render(<Window path="/room/1?agent=a" />);
  const choose = () => act(() => tabs[1]({ type: 'navigate', id: tabs[0].activeId, href: '/room/1' }));
  choose();
  screen.getByText('Session stopped');
  isLost = false;
  choose();
  click('count');
  choose();
  expect(title()).toBe('/room/1 1');
});

test.each<[string, MouseEventInit, string[]]>([
  ['room 2', {}, ['/room/2?n=7*']],
  ['room 2', { ctrlKey: true }, ['/room/1*', '/room/2?n=7']],
  ['room 2', { metaKey: true }, ['/room/1*', '/room/2?n=7']],
  ['blank', {}, ['/room/1', '/wall*']],
  ['blank', { ctrlKey: true }, ['/room/1*', '/wall']],
  ['room 2', { shiftKey: true }, ['/room/1*']],
  ['outside', { shiftKey: true }, ['/room/1*']],
])('a click on "%s" with %o', (name, init, expected) => {
  openWindow.mockClear();
  openExternal.mockClear();
  render(<Window path="/room/1" />);
  expect(click(name, init)).toBe(false);
  expect(shape()).toEqual(expected);
  expect(openWindow).toHaveBeenCalledTimes(init.shiftKey && name !== 'outside' ? 1 : 0);
  expect(openExternal).toHaveBeenCalledTimes(name === 'outside' ? 1 : 0);
});

test('switching tabs and moving one of them draws no other screen again', () => {
  render(<Window path="/room/1" />);
  click('room 2', { ctrlKey: true });
  const [, dispatch, current] = tabs;
  drawn.length = 0;
  act(() => dispatch({ type: 'cycle', delta: 1 }));
  expect(drawn).toEqual([]);
  act(() => dispatch({ type: 'navigate', id: current().tabs[0]!.id, href: '/room/3' }));
  expect(drawn).toEqual(['/room/3']);
});

test('a hidden tab takes its dialogs along and gives the focus back when it returns', () => {
  render(<Window path="/room/1" />);
  const button = screen.getByText('count');
  button.focus();
  click('room 2', { ctrlKey: true });
  const [{ tabs: both }, dispatch] = tabs;
  act(() => dispatch({ type: 'cycle', delta: 1 }));
  const hidden = (tab: { id: string }) => screen.getByText(`dialog of ${tab.id}`).closest('[aria-hidden]') !== null;
  expect(both.map(hidden)).toEqual([true, false]);
  expect(document.activeElement?.closest('[aria-hidden]')).toBe(null);
  act(() => dispatch({ type: 'cycle', delta: 1 }));
  expect(document.activeElement).toBe(button);
});

test('a redirecting address takes its query along and leaves no entry behind', () => {
  render(<Window path="/login?redirect=/room/1" />);
  expect(tabs[2]().tabs[0]!.history).toEqual(['/dashboard?redirect=/room/1']);
});

test('a broken screen says so in its own tab and can be drawn again', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  broken = true;
  render(<Window path="/room/1" />);
  expect(screen.getByRole('alert').textContent).toContain('No such room');
  broken = false;
  click('Try again');
  expect(title()).toBe('/room/1 0');
  vi.restoreAllMocks();
});
