import { type ReactNode, useId } from 'react';
import { DialogFrame, type DialogFrameProps } from './dialog-frame';
import { Modal, type ModalProps } from './modal';
import { useLeaveGuard } from './use-leave-guard';

export interface FramedModalProps
  extends Omit<ModalProps, 'labelledBy' | 'children'>,
    Pick<DialogFrameProps, 'title' | 'description' | 'toolbar' | 'footer' | 'closeLabel'> {
  /** The dialog's name, where the title says something else. */
  label?: string;
  /** What can't be kept when it closes, as a sentence: Escape, backdrop and close button ask first. */
  lost?: string;
  children?: ReactNode;
}

/** A modal box that holds a `DialogFrame`. `Dialog` and `Sheet` give it its place and size. */
export function FramedModal(props: FramedModalProps) {
  const { title, description, toolbar, footer, closeLabel, lost = '', children, ...modal } = props;
  const titleId = useId();
  const guard = useLeaveGuard(lost);
  return (
    <Modal guard={guard} labelledBy={modal.label ? undefined : titleId} {...modal}>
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
  );
}
