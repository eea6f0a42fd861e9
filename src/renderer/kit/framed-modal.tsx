import { type ReactNode, useId } from 'react';
import { DialogFrame } from './dialog-frame';
import { Modal, type ModalProps } from './modal';
import { useDiscardGuard } from './use-confirm';

export interface FramedModalProps extends Omit<ModalProps, 'labelledBy' | 'children'> {
  title: ReactNode;
  description?: ReactNode;
  /** Buttons in a row at the right, the main one last. */
  footer?: ReactNode;
  /** The dialog's name, where the title says something else. */
  label?: string;
  /** It holds text that a person would miss: Escape, backdrop and close button ask first. */
  unsaved?: boolean;
  children?: ReactNode;
}

/** What dialogs and side sheets share; they only differ in place and size. */
export function FramedModal({ title, description, footer, unsaved = false, children, ...modal }: FramedModalProps) {
  const titleId = useId();
  const discard = useDiscardGuard(unsaved);
  return (
    <>
      <Modal guard={discard.guard} labelledBy={modal.label ? undefined : titleId} {...modal}>
        {(dismiss) => (
          <DialogFrame
            titleId={titleId}
            title={title}
            description={description}
            footer={footer}
            onClose={modal.onClose && dismiss}
          >
            {children}
          </DialogFrame>
        )}
      </Modal>
      {discard.dialog}
    </>
  );
}
