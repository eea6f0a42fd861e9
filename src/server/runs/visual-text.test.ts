import { expect, test } from 'vitest';
import { generativeUiCatalog } from '../../common/generative-ui-catalog';
import { visualText } from './visual-text';

const cardOf = (...elements: object[]) => ({
  caption: 'Sign-ups',
  spec: {
    root: 'card',
    elements: {
      card: { type: 'Card', props: { title: 'Sign-ups' }, children: elements.map((_, at) => `${at}`) },
      ...elements,
    } as never,
  },
});
const chart = { labels: ['May', 'June'], valueSuffix: ' k', series: [{ name: 'Last year', values: [3, 4] }] };

test.each([
  ['Metrics', {}, '- Revenue: $48,200, +12%\n- Churn: 2.4%, +0.3%'],
  ['Timeline', {}, '- 09:00: Code freeze, Only fixes are merged.\n- 14:00: Release, To a tenth of the users first.'],
  ['Progress', {}, '- Rollout: 72 of 100'],
  [
    'Chart',
    { ...chart, series: [...chart.series, { name: 'This year', values: [0] }] },
    '|  | Last year | This year |\n| --- | --- | --- |\n| May | 3 k | 0 k |\n| June | 4 k |  |',
  ],
  ['Table', { columns: ['a|b'], rows: [['two\nlines']] }, '| a\\|b |\n| --- |\n| two lines |'],
  ['Table', { columns: ['x'], rows: 'none' }, null],
] as const)('a visual in words: %s %j', (type, props, words) => {
  const element = { type, props: { ...generativeUiCatalog[type].example, ...props } };
  expect(visualText(cardOf(element))).toBe(words === null ? '' : `Sign-ups\n\n${words}`);
});

test('all tabs are told, each with its name', () => {
  const tabs = { type: 'Tabs', props: generativeUiCatalog.Tabs.example, children: ['1', '2'] };
  const panels = ['12', '50'].map((text) => ({ type: 'Text', props: { text } }));
  const ui = cardOf(tabs, ...panels);
  Object.assign(ui.spec.elements, { card: { type: 'Card', props: {}, children: ['0'] } });
  expect(visualText(ui)).toBe('Sign-ups\n\nWeek\n\n12\n\nMonth\n\n50');
});
