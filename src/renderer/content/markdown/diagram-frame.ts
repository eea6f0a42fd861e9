/**
 * Draws diagrams in a frame of its own, whose process may hang without holding up the window. It is built alone, so it
 * imports nothing but types; the build adds the renderer.
 */
import type { Mermaid, MermaidConfig } from 'mermaid';

export interface DrawingRequest {
  id: string;
  source: string;
  config: MermaidConfig;
}

export type DrawingAnswer = { id: string; svg: string } | { id: string; failed: true };

declare const mermaid: Mermaid;

/** Attributes whose address is loaded at once, unlike that of a link. */
const LOADING = ['src', 'srcset', 'poster', 'data', 'background', 'href', 'xlink:href'];

/**
 * What a style could load from another site, however it is written: no address in it names a host any more. Nor has it
 * wide shadows, of which a few hundred hold up the window for a minute.
 */
const harmlessStyle = (css: string): string =>
  css
    .replaceAll('\\', '')
    .replace(/[\t\n\r\f]+/g, ' ')
    .replace(/(?:https?|ftp|wss?|file):|\/{2,}/gi, '#')
    .replace(/\b(?:(?:blur|drop-shadow)(?=\()|(?:text|box)-shadow\b)/gi, 'none');

/** A diagram's text may be an agent's, and an address in it carry data out as soon as the page draws it. */
function withoutLoads(svg: string): string {
  const { body } = new DOMParser().parseFromString(svg, 'text/html');
  for (const filter of body.querySelectorAll('filter')) filter.remove();
  for (const element of body.querySelectorAll('*')) {
    if (element.localName === 'style') element.textContent = harmlessStyle(element.textContent);
    for (const { name, value } of [...element.attributes]) {
      if (element.localName === 'a' && name.endsWith('href')) continue;
      const isLoaded = LOADING.includes(name) && !/^(?:#|data:image\/)/.test(value);
      if (isLoaded) element.removeAttribute(name);
      else if (name === 'style' || value.includes('(')) element.setAttribute(name, harmlessStyle(value));
    }
  }
  return body.innerHTML;
}

/** More would hold up the window that shows it. */
const MAX_SVG = 1_000_000;

async function draw({ id, source, config }: DrawingRequest): Promise<DrawingAnswer> {
  try {
    mermaid.initialize(config);
    await mermaid.parse(source);
    const { svg } = await mermaid.render(id, source);
    return svg.length > MAX_SVG ? { id, failed: true } : { id, svg: withoutLoads(svg) };
  } catch {
    return { id, failed: true };
  }
}

addEventListener('message', async ({ data, source }: MessageEvent<DrawingRequest>) => {
  if (source === window.parent) window.parent.postMessage(await draw(data), '*');
});
