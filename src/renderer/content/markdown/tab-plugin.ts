import { TAB } from '../../../common/markdown-escapes';

/** What this plugin reads and makes of the parser's tree. */
interface Node {
  type: string;
  value?: string;
  data?: { hName: string; hProperties: Record<string, string> };
  children?: Node[];
}

const TABS = new RegExp(`(${TAB}+)`);

const text = (value: string): Node => ({ type: 'text', value });
const tabs = (value: string): Node => ({
  type: 'tabs',
  data: { hName: 'span', hProperties: { className: 'whitespace-pre [tab-size:4]' } },
  // The first text after a line break loses its white space.
  children: [text(''), text(value.replaceAll(TAB, '\t'))],
});

function readTabs(parent: Node): void {
  parent.children?.forEach(readTabs);
  parent.children &&= parent.children.flatMap((node) => {
    if (node.type !== 'text' || !node.value?.includes(TAB)) return node;
    return node.value.split(TABS).map((part) => (part.startsWith(TAB) ? tabs(part) : text(part)));
  });
}

/** The tabs that a person typed are drawn as tabs: whoever copies code needs them. */
export const tabPlugin = () => readTabs;
