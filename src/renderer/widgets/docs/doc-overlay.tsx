import { Modal } from '../../kit/modal';
import { DocReader } from './doc-reader';

/** A doc over the whole window. Pages open it with `useOpenDoc`. */
export function DocOverlay({ docId, onClose }: { docId: string; onClose: () => void }) {
  return (
    <Modal open onClose={onClose} label="Doc" className="desktop-no-drag inset-0 bg-page shadow-none">
      <DocReader docId={docId} onClose={onClose} />
    </Modal>
  );
}
