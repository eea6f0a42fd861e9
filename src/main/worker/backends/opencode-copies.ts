import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { MAX_EDIT_BYTES } from '../edits/edit-store';
import type { EditReport } from '../edits/told-edit';
import { writePrivateFile } from './private-file';

/**
 * OpenCode doesn't tell what a file held that it writes anew, so a plugin copies each file before a call and after it.
 * It comes behind the plugin that asks people, who may take their time. Whatever goes wrong here, the call goes on.
 */
const PLUGIN = (folder: string) => String.raw`
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';

const open = new Map();

function read(path) {
  try {
    return statSync(path).size > ${MAX_EDIT_BYTES} ? undefined : readFileSync(path, 'base64');
  } catch (error) {
    return error.code === 'ENOENT' ? null : undefined;
  }
}

function pathsOf(tool, args) {
  if (/^(edit|multiedit|write)$/.test(tool)) return [args.filePath];
  if (!/^(apply_)?patch$/.test(tool)) return [];
  return [...String(args.patchText).matchAll(/^\*\*\* (?:Add|Update|Delete) File: (.+)$/gm)].map(([, path]) => path.trim());
}

export const Copies = async ({ directory } = {}) => ({
  'tool.execute.before': async ({ tool, callID }, { args }) => {
    try {
      const files = pathsOf(tool, args).map((path) => resolve(directory ?? '.', path));
      if (files.length === 0) return;
      const call = { isShared: false, at: Date.now(), files: files.map((path) => ({ path, before: read(path) })) };
      // Calls of one answer run side by side, and each finds what the others have left.
      for (const other of open.values()) {
        if (other.files.some(({ path }) => files.includes(path))) call.isShared = other.isShared = true;
      }
      open.set(callID, call);
    } catch {}
  },
  'tool.execute.after': async ({ callID }) => {
    try {
      const call = open.get(callID);
      if (!call) return;
      open.delete(callID);
      for (const file of call.files) file.after = read(file.path);
      writeFileSync(join(${JSON.stringify(folder)}, 'edit-' + encodeURIComponent(callID)), JSON.stringify(call), { mode: 0o600 });
    } catch {}
  },
});
`;

interface CopiedCall {
  /** Another call of the same answer changed one of these files meanwhile. */
  isShared: boolean;
  at: number;
  /** Base64; null where there was no file. Too large ones are left out. */
  files: { path: string; before?: string | null; after?: string | null }[];
}

/** The address of the plugin; its copies lie in the run's private folder. */
export function opencodeCopyPlugin(runDir: string): string {
  return pathToFileURL(writePrivateFile(runDir, 'copy-plugin.mjs', PLUGIN(runDir))).href;
}

const bytesOf = (text: string | null) => (text === null ? null : Buffer.from(text, 'base64'));

/** What the plugin has seen of a file at a call. */
export async function copiedFile(runDir: string, callId: string, path: string): Promise<Partial<EditReport>> {
  const text = await readFile(join(runDir, `edit-${encodeURIComponent(callId)}`), 'utf8').catch(() => null);
  const call: CopiedCall | null = text && JSON.parse(text);
  const file = call?.files.find((each) => each.path === path);
  if (!call || file?.before === undefined) return {};
  return {
    copy: { bytes: bytesOf(file.before), at: call.at },
    ...(!call.isShared && file.after !== undefined && { result: bytesOf(file.after) }),
  };
}
