import { cn } from '../lib/cn';
import { FramedModal, type FramedModalProps } from './framed-modal';

/** A dialog in the middle of the window, 480 px wide unless `className` says otherwise. */
export function Dialog({ className, ...rest }: FramedModalProps) {
  return (
    <FramedModal
      className={cn(
        'inset-x-0 top-[10vh] mx-auto flex max-h-[85vh] w-[min(480px,calc(100vw-32px))] flex-col rounded-xl border',
        className,
      )}
      {...rest}
    />
  );
}
