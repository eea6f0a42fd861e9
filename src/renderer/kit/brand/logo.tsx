/*
 * Shows the product's logo as a picture in one of three variants. The `mark` variant renders both
 * its light and its dark picture and lets CSS hide one, so a change of theme needs no new render.
 * The other two render a single picture that ignores the theme.
 */
import { cn } from '../../lib/cn';
import { Image } from '../image';

export const PRODUCT_DISPLAY_NAME = 'Nuvra';

/**
 * `ink` is the same picture as `markLight`, but never gives way to `markDark`.
 */
const SRC = {
  markLight: '/images/logobs.svg',
  markDark: '/images/logos.svg',
  badge: '/images/logow.svg',
  ink: '/images/logobs.svg',
};

interface Props {
  size?: number;
  /** "mark" follows the theme, "badge" brings its own ground, "ink" is always dark. */
  variant?: 'mark' | 'badge' | 'ink';
  className?: string;
  priority?: boolean;
}

export function PloveLogo({ size = 24, variant = 'mark', className, priority }: Props) {
  const picture = { width: size, height: size, priority, draggable: false };
  if (variant !== 'mark') {
    const src = variant === 'badge' ? SRC.badge : SRC.ink;
    return (
      <Image {...picture} src={src} alt={PRODUCT_DISPLAY_NAME} className={cn('shrink-0 object-contain', className)} />
    );
  }
  return (
    <span className={cn('inline-block shrink-0', className)} style={{ width: size, height: size }}>
      <Image {...picture} src={SRC.markLight} alt={PRODUCT_DISPLAY_NAME} className="object-contain dark:hidden" />
      <Image {...picture} src={SRC.markDark} alt="" className="hidden object-contain dark:block" />
    </span>
  );
}
