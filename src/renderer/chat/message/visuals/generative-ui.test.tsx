// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { chartData } from './chart-data';
import { GenerativeUi } from './generative-ui';
import { visualOutline } from './visual-outline';

beforeEach(() => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

const FAILED = 'This visual could not be rendered.';
const of = (type: string, props?: object, ...children: string[]) => ({ type, props, children });
const text = (words: string, ...children: string[]) => of('Text', { text: words }, ...children);
const uiOf = (elements: object, caption?: string) => ({ spec: { root: 'a', elements }, caption }) as never;
const draw = (elements: object, caption?: string) => render(<GenerativeUi ui={uiOf(elements, caption)} />).container;

test.each<[string, object, string]>([
  ['no root', { b: text('b') }, ''],
  ['an element inside itself', { a: of('Stack', {}, 'b', 'a'), b: of('Stack', {}, 'a', 'c'), c: text('c') }, 'Notec'],
  ['children that are none', { a: of('Stack', {}, 'gone', 'constructor', 'b'), b: text('b', 'b') }, 'Noteb'],
  ['a child of an unknown type', { a: of('Grid', {}, 'b', 'c'), b: of('constructor', {}), c: text('c') }, 'Notec'],
  ['a title that the caption repeats', { a: of('Card', { title: ' NOTE ', maxWidth: 'constructor' }) }, ' NOTE '],
  ['a chart without series', { a: of('Chart', { title: 'T', labels: ['x'], series: [] }) }, 'NoteNo data to chart.'],
  ['a root of the type "constructor"', { a: of('constructor', {}) }, FAILED],
  ['no props', { a: of('Separator') }, FAILED],
  ['an unknown alert', { a: of('Alert', { title: 'T', type: 'danger' }) }, FAILED],
  ['a row that is no list', { a: of('Table', { columns: ['x'], rows: ['y'] }) }, FAILED],
  ['a series without values', { a: of('Chart', { labels: ['x'], series: [{ name: 's' }] }) }, FAILED],
  ['an object for a text', { a: of('Badge', { text: { a: 1 } }) }, FAILED],
])('a spec with %s', (_, elements, shown) => {
  expect(draw(elements, 'Note').textContent).toBe(shown);
  expect(() => visualOutline(uiOf(elements))).not.toThrow();
});

test('a spec that repeats its children draws 200 elements at most', () => {
  const levels = Array.from({ length: 40 }, (_, n) => [
    n || 'a',
    of('Card', { title: 'x' }, ...Array(80).fill(`${n + 1}`)),
  ]);
  expect(draw(Object.fromEntries(levels)).textContent).toBe('x'.repeat(200));
});

test('a table of a few kilobytes can’t ask for millions of cells', () => {
  draw({ a: of('Table', { columns: Array(5000).fill('x'), rows: Array(13_000).fill([]) }) });
  expect(document.querySelectorAll('td').length).toBeLessThan(25_000);
});

test('numbers stand at the right, and a bar stays within its ends', () => {
  const rows = [['$1,200.50', '3 days', ''], ['', '4', ''], ['- 12 %']];
  draw({
    a: of('Stack', {}, 'b', 'c'),
    b: of('Table', { columns: ['Sum', 'Time', 'None'], rows }),
    c: of('Progress', { value: 150, max: -1 }),
  });
  expect(screen.getAllByRole('columnheader').map((head) => head.matches('.text-right'))).toEqual([true, false, true]);
  expect(screen.getByRole('progressbar').getAttribute('aria-valuenow')).toBe('100');
});

test('tabs show the panel at their position and follow the arrow keys', async () => {
  const tabs = ['1', '2', '3'].map((value) => ({ label: value, value }));
  draw({
    a: of('Tabs', { tabs, defaultValue: 'none' }, 'gone', 'b', 'c', 'd'),
    b: text('b'),
    c: text('c'),
    d: text('d'),
  });
  const panel = () => screen.queryByRole('tabpanel')?.textContent;
  const seen = [panel()];
  await userEvent.tab();
  for (const key of ['ArrowRight', 'ArrowDown', 'ArrowRight', 'ArrowLeft']) {
    await userEvent.keyboard(`{${key}}`);
    seen.push(panel());
  }
  expect(seen).toEqual([undefined, 'b', 'c', undefined, 'c']);
  expect(document.activeElement).toBe(screen.getByRole('tab', { selected: true }));
});

test('series of one name keep their values, and only a hexadecimal colour is used', () => {
  const series = [
    { name: 'label', values: [1], color: 'url(https://example.com/x)' },
    { name: 'label', values: [2, 3, 4], color: '#AaBb00' },
  ];
  expect(chartData({ kind: 'bar', labels: ['x', 'y'], series })).toEqual({
    rows: [
      { label: 'x', values: [1, 2] },
      { label: 'y', values: [0, 3] },
    ],
    parts: [
      { name: 'label', color: 'var(--color-accent)' },
      { name: 'label', color: '#AaBb00' },
    ],
  });
});
