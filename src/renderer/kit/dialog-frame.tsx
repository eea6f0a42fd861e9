import { X } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../lib/cn';
import { IconButton } from './icon-button';

export interface DialogFrameProps {
  titleId: string;
  title: ReactNode;
  description?: ReactNode;
  /** Stands under the title and doesn't scroll with the body. */
  toolbar?: ReactNode;
  /** Buttons in a row at the right, the main one last. */
  footer?: ReactNode;
  /** Shows the close button. */
  onClose?: () => void;
  closeLabel?: string;
  children?: ReactNode;
}

/** What a dialog holds, in whatever box: a title row, a body that scrolls and a row of actions. */
export function DialogFrame(props: DialogFrameProps) {
  const { titleId, title, description, toolbar, footer, onClose, closeLabel = 'Close', children } = props;
  return (
    <>
      <header className="px-5 pt-5">
        <h2 id={titleId} className={cn('text-lg font-medium break-words text-ink', onClose && 'pr-9')}>
          {title}
        </h2>
        {description && <p className="mt-1 text-ui text-muted">{description}</p>}
        {toolbar && <div className="mt-3">{toolbar}</div>}
      </header>
      <div className={cn('scrolling-body min-h-0 flex-1 overflow-y-auto px-5 py-4', footer && 'pb-1')}>{children}</div>
      {footer && <footer className="flex flex-wrap justify-end gap-2 px-5 pt-3 pb-5">{footer}</footer>}
      {/* Last in order, so that the focus starts with what the dialog is about. */}
      {onClose && (
        <IconButton icon={X} label={closeLabel} tooltip="" onClick={onClose} className="absolute top-3.5 right-3.5" />
      )}
    </>
  );
}
