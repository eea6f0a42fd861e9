import { useState } from 'react';
import { Modal } from '../../kit/modal';
import { useDiscardGuard } from '../../kit/use-confirm';
import { DocReader } from './doc-reader';

/** A doc over the whole window. Pages open it with `useOpenDoc`. */
export function DocOverlay({ docId, onClose }: { docId: string; onClose: () => void }) {
  const [unsaved, setUnsaved] = useState(false);
  const { guard, dialog } = useDiscardGuard(unsaved);
  return (
    <>
      <Modal open onClose={onClose} guard={guard} label="Doc" className="desktop-no-drag inset-0 bg-page shadow-none">
        <DocReader docId={docId} onClose={onClose} onUnsavedChange={setUnsaved} />
      </Modal>
      {dialog}
    </>
  );
}
