/**
 * A text as the browser's command "insertHTML" types it into a plain field, to be undone at once. "insertText" lays out the
 * whole field for each line, which takes a minute with some thousand. A last line break needs the browser's own mark, or
 * the caret stays before it.
 */
export const typedText = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replace(/\n$/, '\n<br class="Apple-interchange-newline">');
