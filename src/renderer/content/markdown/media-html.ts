export type ContentPart =
  { kind: 'md'; text: string } | { kind: 'img'; src: string; alt: string } | { kind: 'video'; src: string };

/** The value of an attribute in the text of an HTML tag; "" without it. */
function readAttr(attributes: string, name: string): string {
  const value = new RegExp(`${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)'|([^\\s>]+))`, 'i').exec(attributes);
  return (value?.[1] ?? value?.[2] ?? value?.[3] ?? '').trim();
}

/** The pictures and videos in a piece of HTML, and what stands between them. A tag without a source stays text. */
export function splitMediaHtml(html: string): ContentPart[] {
  const parts: ContentPart[] = [];
  const text = (text: string) => text && parts.push({ kind: 'md', text });
  const marks = /`+|<(img|video)\b/gi;
  const videoEnds = Array.from(html.matchAll(/<\/video\s*>/gi), (end) => end.index + end[0].length);
  let done = 0;
  for (let mark = marks.exec(html); mark; mark = marks.exec(html)) {
    const { 0: start, 1: tag, index } = mark;
    if (!tag) {
      // Code in backticks is left alone.
      const closing = html.indexOf(start, marks.lastIndex);
      if (closing >= 0) marks.lastIndex = closing + start.length;
      continue;
    }
    const close = html.indexOf('>', marks.lastIndex);
    if (close < 0) break;
    const attributes = html.slice(marks.lastIndex, close);
    const src = readAttr(attributes, 'src');
    const isVideo = tag.toLowerCase() === 'video';
    while (videoEnds[0]! <= close) videoEnds.shift();
    marks.lastIndex = (isVideo && videoEnds[0]) || close + 1;
    text(html.slice(done, index));
    done = marks.lastIndex;
    if (!src) text(html.slice(index, done));
    else parts.push(isVideo ? { kind: 'video', src } : { kind: 'img', src, alt: readAttr(attributes, 'alt') });
  }
  text(html.slice(done));
  return parts;
}
