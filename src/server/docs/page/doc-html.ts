import { docPath } from '../../../common/docs';
import { Html, html } from '../../core/pages/html';
import { perServer } from '../../core/per-server';
import { type DocRow, UPLOAD_ADDRESS, versionOf } from '../doc';
import { markdownToHtml } from './markdown-to-html';

/** The parser escapes every "<" and quote of the text, so these can only be tags of its own. */
const TAG = /<img src="([^"]*)" alt="([^"]*)"[^>]*>|<a href="([^"]*)"|<\/a>|<\/?h1>/g;
/** What has its signs, or its first column, on the side where its words begin. */
const BLOCK = /<(?:ul|ol|blockquote|table)\b/g;
const ELSEWHERE = 'rel="noreferrer noopener nofollow"';

/** Leads pictures and links to what a browser can open, and lets the page load nothing from other sites. */
function relink(markup: string, doc: DocRow): string {
  const ownFile = (address: string) => {
    const [[, roomId, fileId] = []] = address.matchAll(UPLOAD_ADDRESS);
    return fileId && roomId === doc.room_id ? `${docPath(doc.id)}/files/${fileId}` : null;
  };
  const linkTo = (href: string) => {
    const own = ownFile(href) ?? (/^(?:#|\/docs\/)/.test(href) ? href : null);
    if (own) return `<a href="${own}"`;
    return /^(?:https?:\/\/|mailto:)/i.test(href) ? `<a href="${href}" ${ELSEWHERE}` : '<a';
  };
  let inLink = false;
  return markup.replace(TAG, (tag, src?: string, alt?: string, href?: string) => {
    if (src === undefined) {
      // The title is the page's only first-level heading.
      if (tag.endsWith('h1>')) return tag.replace('1', '2');
      inLink = href !== undefined;
      return href === undefined ? tag : linkTo(href);
    }
    const file = ownFile(src);
    if (file) return `<img src="${file}" alt="${alt}" loading="lazy">`;
    const label = alt || 'Image';
    return inLink ? label : `${linkTo(src)}>${label}</a>`;
  });
}

/** In characters. */
const MAX_CACHED = 20_000_000;

/** A doc's text for its web page. Each version is converted once, however many ask for it meanwhile. */
export const docHtml = perServer(({ db }) => {
  const cache = new Map<string, { body: Promise<Html>; size: number }>();

  async function render(doc: DocRow): Promise<Html> {
    const { content } = versionOf(db, doc);
    const markup = await markdownToHtml(content);
    if (markup === null) return html`<p class="plain">${content}</p>`;
    return new Html(relink(markup, doc).replace(BLOCK, '$& dir="auto"'));
  }

  function evict(): void {
    let total = [...cache.values()].reduce((sum, { size }) => sum + size, 0);
    for (const [key, { size }] of cache) {
      if (total <= MAX_CACHED) return;
      cache.delete(key);
      total -= size;
    }
  }

  return (doc: DocRow): Promise<Html> => {
    const key = `${doc.id}:${doc.version}`;
    const cached = cache.get(key);
    const entry = cached ?? { body: render(doc), size: 0 };
    // The most recently used one stands last.
    cache.delete(key);
    cache.set(key, entry);
    if (!cached) {
      entry.body.then(
        ({ text }) => {
          entry.size = text.length;
          evict();
        },
        () => cache.delete(key),
      );
    }
    return entry.body;
  };
});
