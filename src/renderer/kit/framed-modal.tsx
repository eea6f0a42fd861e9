import { type ReactNode, useId } from 'react';
import { DialogFrame, type DialogFrameProps } from './dialog-frame';
import { Modal, type ModalProps } from './modal';
import { useDiscardGuard } from './use-confirm';

export interface FramedModalProps
  extends Omit<ModalProps, 'labelledBy' | 'children'>,
    Pick<DialogFrameProps, 'title' | 'description' | 'toolbar' | 'footer' | 'closeLabel'> {
  /** The dialog's name, where the title says something else. */
  label?: string;
  /** It holds text that a person would miss: Escape, backdrop and close button ask first. */
  unsaved?: boolean;
  children?: ReactNode;
}

/** What dialogs and side sheets share; they only differ in place and size. */
export function FramedModal(props: FramedModalProps) {
  const { title, description, toolbar, footer, closeLabel, unsaved = false, children, ...modal } = props;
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
            toolbar={toolbar}
            footer={footer}
            closeLabel={closeLabel}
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
