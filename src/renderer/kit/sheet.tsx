import { cn } from '../lib/cn';
import { FramedModal, type FramedModalProps } from './framed-modal';

/** A panel of full height at the right edge, 420 px wide unless `className` says otherwise. */
export function Sheet({ className, ...rest }: FramedModalProps) {
  return (
    <FramedModal
      className={cn('inset-y-0 right-0 flex w-[min(420px,calc(100vw-32px))] flex-col border-l', className)}
      {...rest}
    />
  );
}
