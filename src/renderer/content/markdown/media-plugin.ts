import { splitMediaHtml } from './media-html';

/** What this plugin reads and makes of the parser's tree. */
interface Node {
  type: string;
  value?: string;
  url?: string;
  alt?: string;
  data?: { hName: string; hProperties: Record<string, string> };
  children?: Node[];
}

const isHtml = (node: Node): node is Node & { value: string } => node.type === 'html';

/** The tag's picture or video in place of the tag; any other HTML stays, and is shown as the text that it is. */
function mediaOf(html: string): Node[] {
  return splitMediaHtml(html).map((part) => {
    if (part.kind === 'md') return { type: 'html', value: part.text };
    if (part.kind === 'img') return { type: 'image', url: part.src, alt: part.alt };
    return { type: 'video', data: { hName: 'video', hProperties: { src: part.src } }, children: [] };
  });
}

function showMedia(parent: Node): void {
  const shown: Node[] = [];
  const children = parent.children ?? [];
  for (let i = 0; i < children.length; i++) {
    const node = children[i]!;
    if (!isHtml(node)) {
      showMedia(node);
      shown.push(node);
      continue;
    }
    // In a sentence a video's two tags are nodes of their own; what stands between them is for browsers without video.
    const closing = /^<video\b/i.test(node.value)
      ? children.findIndex((other, at) => at > i && isHtml(other) && /^<\/video\b/i.test(other.value))
      : -1;
    shown.push(...mediaOf(node.value));
    if (closing > 0) i = closing;
  }
  if (parent.children) parent.children = shown;
}

/** Turns raw image and video tags into media. It works on the parsed text, so that code stays as it is written. */
export const mediaPlugin = () => showMedia;
