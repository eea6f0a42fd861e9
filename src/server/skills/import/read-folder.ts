import { isUtf8 } from 'node:buffer';
import { SKILL_LIMITS, TOO_MANY_FILES, TOO_MUCH_TEXT } from '../../../common/api/skills';
import { nameSome } from '../../../common/names';
import { normalizeSkillPath, SKILL_ENTRY_FILE, SKILL_FILE_PATH_MAX, sortSkillFiles } from '../../../common/skill-files';
import type { SkillFile, SkillImportWarning } from '../../../common/skills';
import { badInput } from '../../core/failure';
import type { SkillSource } from '../skill';
import { oneLine, readFrontMatter } from './front-matter';

export interface SourceFile {
  /** From the skill's folder on. */
  path: string;
  /** In bytes, as the source declares it. */
  size: number;
  /** A link or a submodule. */
  isLink: boolean;
  /** Gives exactly `size` bytes or fails, and never holds more than that. */
  read(): Promise<Buffer>;
}

/** A skill's folder at its source, of which no file has been read yet. */
export interface SourceFolder {
  name: string;
  files: SourceFile[];
  source: SkillSource;
  warnings: SkillImportWarning[];
}

const MAX_WARNINGS = 50;
const READ_AT_ONCE = 8;

/** A path from outside, short enough for a sentence. */
export const shownPath = (path: string) => oneLine(path, SKILL_FILE_PATH_MAX);

export function leftOut(code: SkillImportWarning['code'], path: string, reason: string): SkillImportWarning {
  const file = shownPath(path);
  return { code, file, message: `${file} is left out: ${reason}.` };
}

const depthOf = (folder: string) => (folder ? folder.split('/').length : 0);

/** The folders that hold an entry file, the shallowest first; "" is the top. */
export const skillFolders = (paths: string[]) =>
  paths
    .filter((path) => `/${path}`.endsWith(`/${SKILL_ENTRY_FILE}`))
    .map((path) => path.slice(0, -SKILL_ENTRY_FILE.length - 1))
    .map((folder) => ({ folder, depth: depthOf(folder) }))
    .sort((a, b) => a.depth - b.depth);

export const nameFolders = (folders: { folder: string }[]): string =>
  nameSome(folders.map(({ folder }) => `“${shownPath(folder) || '/'}”`));

/** The files that a skill may hold, by the paths under which they are stored. */
function chooseFiles(files: SourceFile[], warnings: SkillImportWarning[]): SourceFile[] {
  const chosen = new Map<string, SourceFile>();
  let refused = 0;
  for (const file of files) {
    if (file.isLink) {
      warnings.push(leftOut('link', file.path, 'it is a link or a submodule'));
      continue;
    }
    let path: string;
    try {
      path = normalizeSkillPath(file.path);
    } catch (error) {
      // Some of the rule's sentences end with the path.
      warnings.push(leftOut('path', file.path, (error as Error).message.split(': ')[0]!));
      // Whoever gets here has named a whole project, and going through all of it would hold the server up.
      if (++refused > 10 * SKILL_LIMITS.files) throw badInput(TOO_MANY_FILES);
      continue;
    }
    if (chosen.has(path)) throw badInput(`There are two files at ${path}.`);
    if (chosen.set(path, { ...file, path }).size > SKILL_LIMITS.files) throw badInput(TOO_MANY_FILES);
  }
  const taken = [...chosen.values()];
  if (taken.reduce((sum, { size }) => sum + size, 0) > SKILL_LIMITS.text) throw badInput(TOO_MUCH_TEXT);
  return sortSkillFiles(taken);
}

function withinLimit(warnings: SkillImportWarning[]): SkillImportWarning[] {
  const more = warnings.length - MAX_WARNINGS;
  if (more <= 1) return warnings;
  return [...warnings.slice(0, MAX_WARNINGS), { code: 'more', message: `${more} more files are left out.` }];
}

/** Makes of a folder what a save accepts, in memory only, and says what it had to leave out. */
export async function readFolder(folder: SourceFolder) {
  const warnings = [...folder.warnings];
  const chosen = chooseFiles(folder.files, warnings);
  const files: SkillFile[] = [];
  for (let start = 0; start < chosen.length; start += READ_AT_ONCE) {
    const batch = chosen.slice(start, start + READ_AT_ONCE);
    for (const { path, bytes } of await Promise.all(
      batch.map(async ({ path, read }) => ({ path, bytes: await read() })),
    )) {
      if (isUtf8(bytes) && !bytes.includes(0)) files.push({ path, content: bytes.toString() });
      else warnings.push(leftOut('not_text', path, 'it isn’t UTF-8 text'));
    }
  }

  const entry = files.find(({ path }) => path === SKILL_ENTRY_FILE);
  if (!entry) throw badInput(`The ${SKILL_ENTRY_FILE} must be a file of UTF-8 text, and not a link.`);
  const front = await readFrontMatter(entry.content);
  if (!front) {
    const message = `The front matter of ${SKILL_ENTRY_FILE} can’t be read, so the name is that of the folder.`;
    warnings.unshift({ code: 'front_matter', file: SKILL_ENTRY_FILE, message });
  }
  return {
    name: front?.name || oneLine(folder.name, SKILL_LIMITS.name) || 'Imported skill',
    description: front?.description ?? '',
    categoryId: front?.categoryId,
    tags: front?.tags ?? [],
    files,
    source: { ...folder.source, license: front?.license || folder.source.license },
    warnings: withinLimit(warnings),
  };
}
