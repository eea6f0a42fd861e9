import { ATTACHMENT_DIR } from '../../main/worker/attachments';
import type { ServerContext } from '../core/app';
import { readStoredFile } from './file-store';

/** A stored file as it goes along with a run, into the agent's folder. */
export async function attachmentFor(ctx: ServerContext, ownerId: string, { id, name }: { id: string; name: string }) {
  const bytes = await readStoredFile(ctx, ownerId, id);
  // Two files may have one name, and a dot at its end means something to some systems.
  const label = name.replace(/\.{2,}/g, '.').replace(/[. ]+$/, '') || 'file';
  return { relPath: `${ATTACHMENT_DIR}/${id.slice(-6)}-${label}`, data: bytes.toString('base64') };
}
