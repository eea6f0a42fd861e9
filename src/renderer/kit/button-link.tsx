import type { ComponentProps } from 'react';
import { cn } from '../lib/cn';
import { Link } from '../navigation/router';
import { type ButtonLook, buttonClass } from './button';

/** A link in a button's dress: it opens in a new tab or window like any other. */
export function ButtonLink({
  variant = 'secondary',
  size = 'md',
  icon: Icon,
  className,
  children,
  ...rest
}: ComponentProps<typeof Link> & ButtonLook) {
  return (
    <Link className={cn(buttonClass(variant, size), className)} {...rest}>
      {Icon && <Icon size={14} className="shrink-0" />}
      {children}
    </Link>
  );
}
