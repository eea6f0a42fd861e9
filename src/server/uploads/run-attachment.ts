import { ATTACHMENT_DIR } from '../../main/worker/git-exclude';
import type { ServerContext } from '../core/app';
import { automationOf } from '../runs/automation-terms';
import type { RunRow } from '../runs/run';
import { readStoredFile } from './file-store';

interface StoredFile {
  id: string;
  name: string;
}

/** Systems take names of 255 bytes, and some letters need three or four. */
const MAX_NAME_BYTES = 200;

/** Shortened in its middle where it must be: its end says what kind of file it is. */
function fittingName(name: string): string {
  const letters = [...name];
  while (Buffer.byteLength(letters.join('')) > MAX_NAME_BYTES) letters.splice(letters.length >> 1, 1);
  return letters.join('');
}

/** Where a stored file lies in the agent's folder. */
export function attachmentPath({ id, name }: StoredFile): string {
  // Two files may have one name, and a dot at its end means something to some systems.
  const label = name.replace(/\.{2,}/g, '.').replace(/[. ]+$/, '') || 'file';
  return `${ATTACHMENT_DIR}/${id.slice(-6)}-${fittingName(label)}`;
}

/** A stored file as it goes along with a run. */
export async function attachmentFor(ctx: ServerContext, ownerId: string, file: StoredFile) {
  const bytes = await readStoredFile(ctx, ownerId, file.id);
  return { relPath: attachmentPath(file), data: bytes.toString('base64') };
}

/** Holds the uploads of all automations: one is made before its automation, and several may name it. */
export const AUTOMATION_UPLOADS = 'automation-uploads';

/** The files that the instructions of an automation's run name; none for any other run. */
export const automationFiles = (ctx: ServerContext, run: RunRow) =>
  Promise.all((automationOf(run)?.files ?? []).map((file) => attachmentFor(ctx, AUTOMATION_UPLOADS, file)));
