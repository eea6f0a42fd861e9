import type { App } from '../core/app';

/** Built into the program as data addresses, and loaded with the first request. */
const FONTS = {
  '/fonts/inter-latin.woff2': () => import('@fontsource-variable/inter/files/inter-latin-opsz-normal.woff2?inline'),
  '/fonts/inter-latin-ext.woff2': () =>
    import('@fontsource-variable/inter/files/inter-latin-ext-opsz-normal.woff2?inline'),
};

/** Serves the fonts that the pages' style sheet names. */
export function registerFonts(site: App): void {
  for (const [path, load] of Object.entries(FONTS)) {
    site.get(path, async (_request, reply) => {
      const { default: address } = await load();
      const font = Buffer.from(address.slice(address.indexOf(',') + 1), 'base64');
      return reply.type('font/woff2').header('Cache-Control', 'public, max-age=604800').send(font);
    });
  }
}
