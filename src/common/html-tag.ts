/**
 * A tag, and not what stands between two comparisons: "a <b and c> d" has words there that are no attributes. It never
 * reads past another "<", so it takes time in proportion to the text.
 */
export const HTML_TAG =
  /<\/?[a-z][\w-]*(?:\s+[\w:.@-]+\s*=\s*(?:"[^"<]*"|'[^'<]*'|[^\s"'<>]+)|\s+(?:open|checked|disabled|hidden|reversed|nowrap)\b)*\s*\/?>/gi;
