import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { ATTACHMENT_DIR, addExcludeRule, excludeFileOf } from './git-exclude';
import { isWithin, realPath } from './work-roots';
import { assertFolder } from './workspace/git';

export interface RunAttachment {
  relPath: string;
  /** Base64. */
  data: string | Buffer;
}

/** Puts a run's files into its folder, for the agent to read; throws a sentence at the first bad one. */
export async function writeWorkerAttachments(cwd: string, attachments: RunAttachment[]): Promise<void> {
  await assertFolder(cwd);
  const uploads = join(realPath(cwd), ATTACHMENT_DIR);
  for (const { relPath, data } of attachments) {
    if (!isSafeAttachmentRelPath(relPath)) throw new Error(`Invalid attachment path: ${relPath || '(empty)'}`);
    // The folder belongs to the repository, which may have put links there.
    const path = realPath(join(uploads, relPath.slice(ATTACHMENT_DIR.length + 1)));
    if (path === uploads || !isWithin(uploads, path)) throw new Error(`Attachment escaped workspace: ${relPath}`);
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, typeof data === 'string' ? Buffer.from(data, 'base64') : data);
  }
  const exclude = await excludeFileOf(cwd);
  if (exclude) addExcludeRule(exclude, `${ATTACHMENT_DIR}/`);
}

function isSafeAttachmentRelPath(relPath: unknown): relPath is string {
  if (typeof relPath !== 'string' || relPath.includes('\0')) return false;
  return relPath.replaceAll('\\', '/').startsWith(`${ATTACHMENT_DIR}/`) && !relPath.includes('..');
}
