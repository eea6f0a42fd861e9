import { splitMediaHtml } from './media-html';

/** What is read and made of the parser's tree. */
export interface Node {
  type: string;
  value?: string;
  url?: string;
  alt?: string;
  data?: { hName: string; hProperties: Record<string, string> };
  position?: { start: { line: number } };
  children?: Node[];
}

const isHtml = (node: Node): node is Node & { value: string } => node.type === 'html';

function withoutComments(html: string): string {
  let shown = '';
  let at = 0;
  for (let start = html.indexOf('<!--'); start >= 0; start = html.indexOf('<!--', at)) {
    const end = html.indexOf('-->', start + 2);
    if (end < 0) break;
    shown += html.slice(at, start);
    at = end + 3;
  }
  return shown + html.slice(at);
}

/** The tag's picture or video in place of the tag; any other HTML stays, and is shown as the text that it is. */
function mediaOf(html: string): Node[] {
  return splitMediaHtml(html).map((part) => {
    if (part.kind === 'md') return { type: 'html', value: part.text };
    if (part.kind === 'img') return { type: 'image', url: part.src, alt: part.alt };
    return { type: 'video', data: { hName: 'video', hProperties: { src: part.src } }, children: [] };
  });
}

/** A cell has no other way to break its line. */
const breaksLine = (parent: Node, { value }: { value: string }) =>
  parent.type === 'tableCell' && /^<br\s*\/?>$/i.test(value);

function readHtml(parent: Node, withMedia: boolean): void {
  const shown: Node[] = [];
  const children = parent.children ?? [];
  for (let i = 0; i < children.length; i++) {
    const node = children[i]!;
    if (!isHtml(node)) {
      readHtml(node, withMedia);
      shown.push(node);
      continue;
    }
    if (breaksLine(parent, node)) {
      shown.push({ type: 'break' });
      continue;
    }
    const value = withoutComments(node.value);
    if (!value.trim()) continue;
    if (!withMedia) {
      shown.push({ type: 'html', value });
      continue;
    }
    // In a sentence a video's two tags are nodes of their own; what stands between them is for browsers without video.
    const closing = /^<video\b/i.test(value)
      ? children.findIndex((other, at) => at > i && isHtml(other) && /^<\/video\b/i.test(other.value))
      : -1;
    shown.push(...mediaOf(value));
    if (closing > 0) i = closing;
  }
  if (parent.children) parent.children = shown;
}

/**
 * HTML is shown as the text that it is, but for comments, which are nobody's words, and line breaks in a table. It works
 * on the parsed text, so that code stays as it is written.
 */
export const htmlPlugin = () => (tree: Node) => readHtml(tree, false);

/** The same for texts whose image and video tags become media. */
export const mediaPlugin = () => (tree: Node) => readHtml(tree, true);
