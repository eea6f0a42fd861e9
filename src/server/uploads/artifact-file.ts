/*
 * Works out the MIME type of a workspace file from its name, and its bytes from whichever form the
 * worker sent.
 */
import { MAX_WHOLE_BYTES, type WorkspaceFile } from '../../common/worker';
import { IMAGE_TYPES } from '../../main/worker/workspace/files';

const TYPES = new Map(
  Object.entries({
    md: 'text/markdown',
    html: 'text/html',
    csv: 'text/csv',
    json: 'application/json',
    xml: 'application/xml',
    pdf: 'application/pdf',
    ...IMAGE_TYPES,
    mp4: 'video/mp4',
    webm: 'video/webm',
    mov: 'video/quicktime',
    mp3: 'audio/mpeg',
    wav: 'audio/wav',
    zip: 'application/zip',
  }),
);

/**
 * Without a dot the whole path is looked up, as -1 + 1 starts the slice at 0: `README` becomes
 * `readme`, isn't found and counts as plain text unless it is binary.
 */
export function mimeOf({ path, binary }: WorkspaceFile): string {
  const extension = path.slice(path.lastIndexOf('.') + 1).toLowerCase();
  return TYPES.get(extension) ?? (binary ? 'application/octet-stream' : 'text/plain');
}

/** The bytes of a file; null when its machine didn't hand it out whole. Older workers give only small texts and pictures. */
export function bytesOf({ base64, imageDataUrl, content, truncated }: WorkspaceFile): Buffer | null {
  const encoded = base64 ?? imageDataUrl?.slice(imageDataUrl.indexOf(',') + 1);
  if (encoded === undefined) return content === null || truncated ? null : Buffer.from(content);
  const bytes = Buffer.from(encoded, 'base64');
  // Measured after decoding, since base64 is about a third longer than the bytes.
  return bytes.length <= MAX_WHOLE_BYTES ? bytes : null;
}
