import type { Plugin } from 'vite';

/** Raw templates are passed over, since they would hold the escape itself. */
const OTHER_SIGNS = /String\.raw`(?:[^`\\]|\\.)*`|[^\0-\x7f]/gs;
const escaped = (part: string) => (part.length > 1 ? part : `\\u${part.charCodeAt(0).toString(16).padStart(4, '0')}`);

/**
 * One other sign anywhere makes a whole file slower to read, and twice as large in memory. The bundler itself leaves them
 * in templates.
 */
export const asciiOnly: Plugin = {
  name: 'ascii-only',
  apply: 'build',
  generateBundle(_, bundle) {
    for (const file of Object.values(bundle)) {
      if (file.type === 'chunk') file.code = file.code.replace(OTHER_SIGNS, escaped);
    }
  },
};
