import type { ComponentProps } from 'react';

interface Props extends Omit<ComponentProps<'img'>, 'src'> {
  src: string | { src: string };
  /** Loads at once instead of when it comes near the view. */
  priority?: boolean;
  /** Covers its whole container. */
  fill?: boolean;
}

export function Image({ src, alt = '', priority = false, fill = false, style, ...rest }: Props) {
  return (
    <img
      {...rest}
      src={typeof src === 'string' ? src : src.src}
      alt={alt}
      loading={priority ? 'eager' : 'lazy'}
      decoding="async"
      style={fill ? { position: 'absolute', inset: 0, width: '100%', height: '100%', ...style } : style}
    />
  );
}
