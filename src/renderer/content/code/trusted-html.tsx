import type { ComponentProps } from 'react';

interface Props extends ComponentProps<'div'> {
  /** Only what our own renderers made, which escape the text that they are given. */
  html: string;
}

export function TrustedHtml({ html, ...rest }: Props) {
  // biome-ignore lint/security/noDangerouslySetInnerHtml: the one place for markup of the code, diff and diagram renderers
  return <div {...rest} dangerouslySetInnerHTML={{ __html: html }} />;
}
