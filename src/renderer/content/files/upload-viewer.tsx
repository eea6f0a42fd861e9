import { fetchRoomUploadBlob } from '../../api/room-files';
import type { UploadToOpen } from '../media/auth-media';
import { loadPublicOrFallback, roomViewerKey } from '../media/viewer-blobs';
import { FileViewer } from './file-viewer';

/** One upload that a text links to, in the file viewer. */
export function UploadViewer({ upload, onClose }: { upload: UploadToOpen; onClose: () => void }) {
  const { roomId, fileId, name, url } = upload;
  const load = () =>
    loadPublicOrFallback(roomViewerKey(roomId, fileId), url, () => fetchRoomUploadBlob(roomId, fileId));
  return <FileViewer files={[{ id: fileId, name, mime: '', size: 0, url, load }]} onClose={onClose} />;
}
