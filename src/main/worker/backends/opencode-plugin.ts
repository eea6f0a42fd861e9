import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { EditReport } from '../edits/told-edit';
import { installProgram } from './programs';

interface Copies {
  at: number;
  /** Base64; null where there was no file. Too large ones are left out. */
  files: Record<string, string | null>;
}

/** The address of the plugin; its copies lie in the run's private folder. */
export const opencodePlugin = (runDir: string): string => pathToFileURL(installProgram(runDir, 'plugin.mjs')).href;

/** What the plugin has copied of a file before a call. */
export async function copiedFile(runDir: string, callId: string, path: string): Promise<Pick<EditReport, 'copy'>> {
  const text = await readFile(join(runDir, `edit-${encodeURIComponent(callId)}`), 'utf8').catch(() => null);
  const copies: Copies | null = text && JSON.parse(text);
  const file = copies?.files[path];
  if (!copies || file === undefined) return {};
  return { copy: { at: copies.at, bytes: file === null ? null : Buffer.from(file, 'base64') } };
}
