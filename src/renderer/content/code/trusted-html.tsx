import type { ComponentProps } from 'react';
import { FIND_ACTIVE } from '../../../common/find-events';

interface Props extends ComponentProps<'div'> {
  /** Only what our own renderers made, which escape the text that they are given. */
  html: string;
}

/**
 * The browser keeps the layout of what is out of view, and would be held up by giving up that of a whole file at once.
 * What is put in out of view has none.
 */
function dropLayout({ target, skipped }: ContentVisibilityAutoStateChangeEvent): void {
  const piece = target as Element;
  // Find in page would lose its place.
  const matches = [...(CSS.highlights.get(FIND_ACTIVE) ?? [])];
  if (skipped && !matches.some((match) => piece.contains(match.startContainer))) {
    piece.replaceChildren(...piece.childNodes);
  }
}

const watch = (piece: Element | null) =>
  piece?.addEventListener('contentvisibilityautostatechange', dropLayout as (event: Event) => void);

export function TrustedHtml({ html, ...rest }: Props) {
  // biome-ignore lint/security/noDangerouslySetInnerHtml: the one place for markup of the code, diff and diagram renderers
  return <div ref={watch} {...rest} dangerouslySetInnerHTML={{ __html: html }} />;
}
