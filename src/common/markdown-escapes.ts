/** An escaped sign, a blank that must not be dropped, or code up to its end, where a backslash is only itself. */
const ESCAPE_OR_CODE = /\\([!-/:-@[-`{-~])|\u00a0|(`+)[\s\S]*?(?:(?<!`)\2(?!`)|$)/g;

/**
 * Markdown without the backslashes that keep it from reading a sign as a format: `src/\_\_init\_\_.py` is a path again.
 * `write` says what stands for such a sign.
 */
export const withoutEscapes = (markdown: string, write = (sign: string) => sign): string =>
  markdown.replace(ESCAPE_OR_CODE, (found, sign?: string, ticks?: string) =>
    sign ? write(sign) : ticks ? found : ' ',
  );
