import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { execCli } from './process';

/** Where a run's attachments lie in its folder. */
export const ATTACHMENT_DIR = '.plove-uploads';

/** The file by which a clone ignores something without a change to the project; null outside a repository. */
export async function excludeFileOf(cwd: string): Promise<string | null> {
  try {
    const { stdout } = await execCli('git', ['rev-parse', '--git-path', 'info/exclude'], { cwd });
    return resolve(cwd, stdout.trimEnd());
  } catch {
    return null;
  }
}

export function addExcludeRule(file: string, rule: string): void {
  const text = existsSync(file) ? readFileSync(file, 'utf8') : '';
  if (text.split(/\r?\n/).includes(rule)) return;
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, `${text}${text && !text.endsWith('\n') ? '\n' : ''}${rule}\n`);
}

export function removeExcludeRule(file: string, rule: string): void {
  if (!existsSync(file)) return;
  const text = readFileSync(file, 'utf8');
  const lines = text.split('\n').filter((line) => line !== rule);
  if (lines.join('\n') !== text) writeFileSync(file, lines.join('\n'));
}
