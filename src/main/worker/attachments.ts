import { appendFile, mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { execCli } from './process';
import { isWithin, realPath } from './work-roots';
import { assertFolder } from './workspace/git';

export const ATTACHMENT_DIR = '.plove-uploads';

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
  await excludeFromGit(cwd);
}

function isSafeAttachmentRelPath(relPath: unknown): relPath is string {
  if (typeof relPath !== 'string' || relPath.includes('\0')) return false;
  return relPath.replaceAll('\\', '/').startsWith(`${ATTACHMENT_DIR}/`) && !relPath.includes('..');
}

/** Has this clone ignore the attachments, without a change to any file of the project. */
async function excludeFromGit(cwd: string): Promise<void> {
  try {
    const { stdout } = await execCli('git', ['rev-parse', '--git-path', 'info/exclude'], { cwd });
    const exclude = resolve(cwd, stdout.trimEnd());
    const lines = await readFile(exclude, 'utf8').catch(() => '');
    const rule = `${ATTACHMENT_DIR}/`;
    if (lines.split(/\r?\n/).includes(rule)) return;
    await mkdir(dirname(exclude), { recursive: true });
    await appendFile(exclude, `${lines && !lines.endsWith('\n') ? '\n' : ''}${rule}\n`);
  } catch {
    // Not a repository: there is nothing to commit.
  }
}
