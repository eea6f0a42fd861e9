import { fetchRoomUploadBlob } from '../../api/room-files';
import type { FileToOpen } from '../media/auth-media';
import { parseAuthedArtifact } from '../media/media-address';
import { loadPublicOrFallback, loadViewerBlob, roomViewerKey } from '../media/viewer-blobs';
import { FileViewer, type ViewerFile } from './file-viewer';

function viewerFile(file: FileToOpen): ViewerFile {
  const { name } = file;
  if ('address' in file) {
    const { address } = file;
    return { id: address, name, mime: '', size: 0, load: () => loadViewerBlob(address, parseAuthedArtifact(address)!) };
  }
  const { roomId, fileId, url } = file;
  const load = () =>
    loadPublicOrFallback(roomViewerKey(roomId, fileId), url, () => fetchRoomUploadBlob(roomId, fileId));
  return { id: fileId, name, mime: '', size: 0, url, load };
}

/** One file that a text links to, in the file viewer. */
export const LinkedFileViewer = ({ file, onClose }: { file: FileToOpen; onClose: () => void }) => (
  <FileViewer files={[viewerFile(file)]} onClose={onClose} />
);
