/** A visual in Markdown, for whoever is handed its words alone: another agent, or an export. */
import type { ChatMessage } from '../../common/chat';
import { type ElementNode, elementTree } from '../../common/element-tree';
import type { GenerativeUiProps, GenerativeUiType } from '../../common/generative-ui-catalog';
import { oneLine } from '../../common/shorten';

const tableRow = (cells: readonly unknown[]) =>
  `| ${cells.map((cell) => oneLine(String(cell ?? '')).replaceAll('|', '\\|')).join(' | ')} |`;

const table = (columns: readonly unknown[], rows: readonly unknown[][]) =>
  [columns, columns.map(() => '---'), ...rows].map(tableRow).join('\n');

const listItem = (label: unknown, ...rest: unknown[]) => `- ${label}: ${rest.filter(Boolean).join(', ')}`;

/** What each element says by itself, in paragraphs. */
const WORDS: { [Type in GenerativeUiType]: (props: GenerativeUiProps<Type>) => unknown[] } = {
  Card: ({ title, description }) => [title, description],
  Stack: () => [],
  Grid: () => [],
  Separator: () => [],
  Heading: ({ text }) => [text],
  Text: ({ text }) => [text],
  Badge: ({ text }) => [text],
  Alert: ({ title, message }) => [title, message],
  Table: ({ columns, rows, caption }) => [table(columns, rows), caption],
  Progress: ({ value, max, label }) => [listItem(label || 'Progress', `${value} of ${max ?? 100}`)],
  Tabs: () => [],
  Chart({ kind, title, description, labels, series, valuePrefix, valueSuffix }) {
    const shown = kind === 'pie' ? series.slice(0, 1) : series;
    const written = (value?: number) => value !== undefined && [valuePrefix, value, valueSuffix].join('');
    const rows = labels.map((label, at) => [label, ...shown.map(({ values }) => written(values[at]) || '')]);
    return [title, description, table(['', ...shown.map(({ name }) => name)], rows)];
  },
  Metrics: ({ items }) => [
    items.map(({ label, value, delta, hint }) => listItem(label, value, delta, hint)).join('\n'),
  ],
  Timeline: ({ items }) => [items.map(({ time, title, detail }) => listItem(time || 'Then', title, detail)).join('\n')],
};

function wordsOf(node: ElementNode | null): unknown[] {
  if (!node) return [];
  const own = Object.hasOwn(WORDS, node.type) ? WORDS[node.type as GenerativeUiType](node.props as never) : [];
  const tabs = node.type === 'Tabs' ? (node.props as GenerativeUiProps<'Tabs'>).tabs : [];
  return [...own, ...node.children.flatMap((child, at) => [tabs[at]?.label, ...wordsOf(child)])];
}

/** "" where there is none, or none that can be drawn either. */
export function visualText(ui: ChatMessage['ui']): string {
  try {
    const words = wordsOf(elementTree(ui?.spec));
    const caption = words.length > 0 && words[0] !== ui?.caption && ui?.caption;
    return [caption, ...words].filter(Boolean).join('\n\n');
  } catch {
    return '';
  }
}
