import { lstat, readlink } from 'node:fs/promises';
import { join } from 'node:path';
import { readStart } from './read-start';

/** How git prints a file that it doesn't track yet, without a git command for each; at least `limit` characters. */
export async function newFileDiff(folder: string, path: string, limit: number): Promise<string> {
  const file = join(folder, path);
  const found = await lstat(file).catch(() => null);
  if (!found?.isFile() && !found?.isSymbolicLink()) return '';
  // A character takes at most three bytes for each unit of its length.
  const content = found.isFile()
    ? await readStart(file, Math.min(found.size, limit * 3)).catch(() => null)
    : Buffer.from(await readlink(file));
  if (!content) return '';
  const mode = found.isSymbolicLink() ? '120000' : found.mode & 0o100 ? '100755' : '100644';
  const header = `diff --git ${quoted(`a/${path}`)} ${quoted(`b/${path}`)}\nnew file mode ${mode}\n`;
  if (content.length === 0) return header;
  if (content.subarray(0, 8000).includes(0)) {
    return `${header}Binary files /dev/null and ${quoted(`b/${path}`)} differ\n`;
  }
  const text = content.toString('utf8');
  const lines = text.split('\n');
  const ended = lines.at(-1) === '';
  if (ended) lines.pop();
  const name = quoted(`b/${path}`);
  // git marks the end of a name with blanks by a tab.
  const range = lines.length === 1 ? '+1' : `+1,${lines.length}`;
  const opening = `--- /dev/null\n+++ ${name}${name.includes(' ') ? '\t' : ''}\n@@ -0,0 ${range} @@\n`;
  return `${header}${opening}+${lines.join('\n+')}\n${ended ? '' : '\\ No newline at end of file\n'}`;
}

const ESCAPES: Record<string, string> = { '"': '\\"', '\\': '\\\\', '\t': '\\t', '\n': '\\n', '\r': '\\r' };

/** A name as git prints it in a patch. */
export function quoted(name: string): string {
  if (!/["\\\0-\x1f\x7f]/.test(name)) return name;
  const escaped = (char: string) => ESCAPES[char] ?? `\\${char.charCodeAt(0).toString(8).padStart(3, '0')}`;
  return `"${name.replace(/["\\\0-\x1f\x7f]/g, escaped)}"`;
}
