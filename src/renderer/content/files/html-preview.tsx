import { useMemo } from 'react';
import { isExternalHref } from '../../api/tab-nav';

/**
 * A page whose links within itself scroll, and whose other links open a window, which the shell turns into the system's
 * browser: none may show another site under the file's name.
 */
function withLinksOut(html: string): string {
  const page = new DOMParser().parseFromString(html, 'text/html');
  for (const link of page.querySelectorAll('a, area')) {
    const name = link.hasAttribute('href') ? 'href' : 'xlink:href';
    const href = link.getAttribute(name)?.trim() ?? '';
    if (href.startsWith('#')) link.setAttribute('target', '_self');
    else if (isExternalHref(href)) link.setAttribute('target', '_blank');
    // A file that isn't here: it doesn't look as if it could be opened.
    else for (const each of ['href', 'xlink:href']) link.removeAttribute(each);
  }
  const base = page.createElement('base');
  base.href = 'about:srcdoc';
  page.head.prepend(base);
  const doctype = page.doctype ? new XMLSerializer().serializeToString(page.doctype) : '';
  return doctype + page.documentElement.outerHTML;
}

/** An HTML file without scripts, forms and our origin. */
export function HtmlPreview({ html, title }: { html: string; title: string }) {
  const page = useMemo(() => withLinksOut(html), [html]);
  return <iframe srcDoc={page} sandbox="allow-popups" title={title} className="size-full bg-white" />;
}
