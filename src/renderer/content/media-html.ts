export type ContentPart =
  { kind: 'md'; text: string } | { kind: 'img'; src: string; alt: string } | { kind: 'video'; src: string };

/** Code in backticks, which is left alone, or one of the two tags. */
const MEDIA = /(`+)[\s\S]*?\1|<video\b([^>]*)>(?:[\s\S]*?<\/video\s*>)?|<img\b([^>]*)>/gi;

/** The value of an attribute in the text of an HTML tag; "" without it. */
export function readAttr(attributes: string, name: string): string {
  const value = new RegExp(`${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)'|([^\\s>]+))`, 'i').exec(attributes);
  return (value?.[1] ?? value?.[2] ?? value?.[3] ?? '').trim();
}

/** The pictures and videos in a piece of HTML, and what stands between them. A tag without a source stays text. */
export function splitMediaHtml(html: string): ContentPart[] {
  const parts: ContentPart[] = [];
  const text = (text: string) => text && parts.push({ kind: 'md', text });
  let end = 0;
  for (const tag of html.matchAll(MEDIA)) {
    if (tag[1] !== undefined) continue;
    const src = readAttr(tag[2] ?? tag[3]!, 'src');
    text(html.slice(end, tag.index));
    end = tag.index + tag[0].length;
    if (!src) text(tag[0]);
    else if (tag[2] === undefined) parts.push({ kind: 'img', src, alt: readAttr(tag[3]!, 'alt') });
    else parts.push({ kind: 'video', src });
  }
  text(html.slice(end));
  return parts;
}
