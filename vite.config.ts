import { cp, readFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { build, defineConfig, type Plugin, type Rolldown, transformWithOxc } from 'vite';
import { DIAGRAM_FRAME, DOC_DIAGRAMS } from './src/common/diagram-frame';

/** The drawing board fetches its fonts from us, never from elsewhere; its 13 MB of Chinese glyphs stay out. */
const drawingFonts: Plugin = {
  name: 'drawing-fonts',
  apply: 'build',
  transform: (code, id) =>
    id.includes('@excalidraw') && code.includes('https://esm.sh/')
      ? // biome-ignore lint/suspicious/noTemplateCurlyInString: the page evaluates it
        { code: code.replaceAll('https://esm.sh/', '${location.origin}/'), map: null }
      : null,
  writeBundle: async ({ dir }) => {
    await cp('node_modules/@excalidraw/excalidraw/dist/prod/fonts', `${dir}/fonts`, {
      recursive: true,
      filter: (file) => !file.includes('Xiaolai'),
    });
  },
};

/** Raw templates are passed over, since they would hold the escape itself. */
const OTHER_SIGNS = /String\.raw`(?:[^`\\]|\\.)*`|[^\0-\x7f]/gs;
const escaped = (part: string) => (part.length > 1 ? part : `\\u${part.charCodeAt(0).toString(16).padStart(4, '0')}`);

/**
 * One other sign anywhere makes a whole file slower to read, and twice as large in memory. The bundler itself leaves them
 * in templates.
 */
const asciiOnly: Plugin = {
  name: 'ascii-only',
  apply: 'build',
  generateBundle(_, bundle) {
    for (const file of Object.values(bundle)) {
      if (file.type === 'chunk') file.code = file.code.replace(OTHER_SIGNS, escaped);
    }
  },
};

/**
 * A dark window must not flash light before the theme is applied: the first paint waits for the entry script. The font
 * comes beside it, so that no words are drawn in another one first.
 */
const firstPaint: Plugin = {
  name: 'first-paint',
  apply: 'build',
  transformIndexHtml: {
    order: 'post',
    handler(html, { bundle }) {
      const font = Object.keys(bundle!).find((file) => file.includes('/inter-latin-opsz-normal'));
      const preload = `<link rel="preload" as="font" type="font/woff2" crossorigin href="/${font}">`;
      return html.replace('<script type="module"', `${preload}\n    <script type="module" blocking="render"`);
    },
  },
};

/**
 * The browser compiles a function at its first call, and keeps only what ran while a script was loading. With this first
 * line that is all of it, so that neither a start compiles the first render anew, nor a click that of a session.
 */
const compiledWhole: Plugin = {
  name: 'compiled-whole',
  apply: 'build',
  generateBundle: {
    order: 'post',
    handler(_, bundle) {
      const whole = new Set<Rolldown.OutputChunk>();
      const add = (file?: Rolldown.OutputAsset | Rolldown.OutputChunk) => {
        if (file?.type !== 'chunk' || whole.has(file)) return;
        whole.add(file);
        for (const name of file.imports) add(bundle[name]);
      };
      for (const file of Object.values(bundle)) {
        if (file.type === 'chunk' && (file.isEntry || file.name === 'room-page')) add(file);
      }
      for (const file of whole) file.code = `//# allFunctionsCalledOnLoad\n${file.code}`;
    },
  },
};

const RENDERER = 'assets/mermaid';

/**
 * The frame in which diagrams are drawn, with the renderer as its package has it built: in parts, one for each kind of
 * diagram. With the styles of the pages it measures words as they will be shown.
 */
const diagramFrame: Plugin = {
  name: 'diagram-frame',
  apply: 'build',
  enforce: 'post',
  async generateBundle(_, bundle) {
    const own = resolve(import.meta.dirname, 'src/renderer/content/markdown/diagram-frame.ts');
    const { code } = await transformWithOxc(await readFile(own, 'utf8'), own);
    const script = this.emitFile({
      type: 'asset',
      name: 'diagram.js',
      source: `import mermaid from '/${RENDERER}/mermaid.esm.min.mjs';\n${code}`,
    });
    const styles = Object.keys(bundle).filter((file) => /^assets\/(?:index|main)-.+\.css$/.test(file));
    const links = styles.map((file) => `<link rel="stylesheet" href="/${file}">`).join('');
    const source = `<!doctype html><html lang="en"><head><meta charset="UTF-8"><title>Diagrams</title>${links}<script type="module" src="/${this.getFileName(script)}"></script></head><body></body></html>`;
    this.emitFile({ type: 'asset', fileName: DIAGRAM_FRAME, source });
    const entry = resolve(import.meta.dirname, 'src/renderer/content/markdown/doc-page-diagrams.ts');
    const lib = { entry, formats: ['es' as const], fileName: 'doc' };
    const [built] = (await build({
      configFile: false,
      logLevel: 'warn',
      publicDir: false,
      build: { write: false, minify: true, lib },
    })) as Rolldown.RolldownOutput[];
    this.emitFile({ type: 'asset', fileName: DOC_DIAGRAMS, source: built!.output[0].code });
  },
  async writeBundle({ dir }) {
    for (const part of ['mermaid.esm.min.mjs', 'chunks/mermaid.esm.min']) {
      await cp(`node_modules/mermaid/dist/${part}`, `${dir}/${RENDERER}/${part}`, {
        recursive: true,
        filter: (file) => !file.endsWith('.map'),
      });
    }
  },
};

/** The pages. Host, server and bridge are built by the configurations beside this one. */
export default defineConfig({
  // The packages may lie behind a link.
  resolve: { preserveSymlinks: true },
  root: 'src/renderer',
  publicDir: 'public',
  plugins: [react(), tailwindcss(), drawingFonts, firstPaint, diagramFrame, asciiOnly, compiledWhole],
  build: {
    target: 'chrome120',
    modulePreload: { polyfill: false },
    // Within the styles, a font would be read at every start, whether its letters are shown or not.
    assetsInlineLimit: (file) => (file.endsWith('.woff2') ? false : undefined),
    chunkSizeWarningLimit: 1500,
    reportCompressedSize: false,
    rolldownOptions: {
      output: {
        codeSplitting: {
          groups: [
            { name: 'initial', tags: ['$initial'], priority: 1 },
            // Small modules that many screens share would else be a file each, and a screen opens slower the more it has.
            {
              name: 'shared',
              test: /lucide-react|renderer[\\/](kit|lib|api|state|navigation)[\\/]|src[\\/]common[\\/]/,
              maxModuleSize: 4000,
              minShareCount: 3,
            },
          ],
        },
      },
    },
  },
});
