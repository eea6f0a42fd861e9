import { TAB } from '../../../common/markdown-escapes';
import type { Node } from './html-plugin';

const BLANKS = new RegExp(`([\t${TAB}]+| {2,})`);

const text = (value: string): Node => ({ type: 'text', value });
const blanks = (value: string): Node => ({
  type: 'blanks',
  data: { hName: 'span', hProperties: { className: 'whitespace-pre-wrap [tab-size:4]' } },
  // The first text after a line break loses its white space.
  children: [text(''), text(value.replaceAll(TAB, '\t'))],
});

function readBlanks(parent: Node): void {
  parent.children?.forEach(readBlanks);
  parent.children &&= parent.children.flatMap((node) => {
    if (node.type !== 'text' || !node.value) return node;
    const parts = node.value.split(BLANKS);
    return parts.length === 1 ? node : parts.map((part, index) => (index % 2 ? blanks(part) : text(part)));
  });
}

/** Tabs, and blanks in a row, are drawn as they were typed: whoever copies code or a table needs them. */
export const blanksPlugin = () => readBlanks;
