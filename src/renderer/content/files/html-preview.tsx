import { useMemo } from 'react';
import { isExternalHref } from '../../api/tab-nav';
import { lastSegment } from '../code/highlight-language';

/** Where a link leads from this page: many tools link to a part of a page by the page's own name. */
function targetOf(link: Element, fileName: string): string {
  const href = (link.getAttribute('href') ?? link.getAttribute('xlink:href') ?? '').trim();
  const isOwn = [fileName, `./${fileName}`, encodeURI(fileName)].some((own) => href.startsWith(`${own}#`));
  if (isOwn) return href.slice(href.indexOf('#'));
  return href.startsWith('//') ? `https:${href}` : href;
}

/**
 * A page whose links within itself scroll, and whose other links open a window, which the shell turns into the system's
 * browser: none may show another site under the file's name.
 */
function withLinksOut(html: string, fileName: string): string {
  const page = new DOMParser().parseFromString(html, 'text/html');
  for (const link of page.querySelectorAll('a, area')) {
    const target = targetOf(link, fileName);
    for (const each of ['href', 'xlink:href']) link.removeAttribute(each);
    const isWithin = target.startsWith('#');
    // A file that isn't here doesn't look as if it could be opened.
    if (!isWithin && !isExternalHref(target)) continue;
    link.setAttribute('href', target);
    link.setAttribute('target', isWithin ? '_self' : '_blank');
  }
  const base = page.createElement('base');
  base.href = 'about:srcdoc';
  page.head.prepend(base);
  const doctype = page.doctype ? new XMLSerializer().serializeToString(page.doctype) : '';
  return doctype + page.documentElement.outerHTML;
}

/** An HTML file without scripts, forms and our origin. */
export function HtmlPreview({ html, title }: { html: string; title: string }) {
  const page = useMemo(() => withLinksOut(html, lastSegment(title)), [html, title]);
  return <iframe srcDoc={page} sandbox="allow-popups" title={title} className="size-full bg-white" />;
}
