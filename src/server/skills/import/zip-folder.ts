/*
 * Turns an uploaded archive, sent as a data URL, into the folder of a single skill. Entries are
 * sifted twice: first by whether their path leaves the archive, then by whether they lie in the
 * folder of the shallowest entry file. No content is unpacked here.
 */
import { ARCHIVE_TOO_LARGE, SKILL_ENTRY_FILE, SKILL_IMPORT_MAX_BYTES } from '../../../common/skill-files';
import type { SkillImportWarning } from '../../../common/skills';
import { badInput } from '../../core/failure';
import { leftOut, nameFolders, type SourceFile, type SourceFolder, shownPath, skillFolders } from './read-folder';
import { zipEntries } from './zip-entries';

function decode(dataUrl: string): Buffer {
  const base64 = dataUrl.slice(dataUrl.indexOf(',') + 1);
  // Worked out from the text's length, so an oversized upload is refused before it is decoded.
  if (Buffer.byteLength(base64, 'base64') > SKILL_IMPORT_MAX_BYTES) throw badInput(ARCHIVE_TOO_LARGE);
  return Buffer.from(base64, 'base64');
}

/**
 * Matches `/a`, `C:/a` and `a/../b`, but not `a..b/c`, as the dots must fill a whole segment.
 */
const leavesArchive = (path: string) => /^(\/|[a-z]:)|(^|\/)\.\.(\/|$)/i.test(path);

/** The folder of the shallowest entry file in an uploaded archive. */
export function zipFolder(filename: string, dataUrl: string): SourceFolder {
  const warnings: SkillImportWarning[] = [];
  const entries: SourceFile[] = [];
  for (const entry of zipEntries(decode(dataUrl))) {
    if (leavesArchive(entry.path)) warnings.push(leftOut('path', entry.path, 'its path leads out of the archive'));
    // What macOS adds to every archive.
    else if (!entry.path.startsWith('__MACOSX/')) entries.push({ ...entry, path: entry.path.replace(/^\.\//, '') });
  }

  // Without the Set, an entry file listed twice would count as two skills side by side.
  const folders = skillFolders([...new Set(entries.map(({ path }) => path))]);
  const [first] = folders;
  if (!first) throw badInput(`That archive holds no ${SKILL_ENTRY_FILE}.`);
  const sideBySide = folders.filter(({ depth }) => depth === first.depth);
  if (sideBySide.length > 1) {
    throw badInput(`That archive holds several skills (${nameFolders(sideBySide)}). Zip one of them alone.`);
  }

  // For `pack/rules`, the entry `pack/rules/a.md` becomes `a.md`; at the top the prefix is empty
  // and each entry passes.
  const prefix = first.folder && `${first.folder}/`;
  const files: SourceFile[] = [];
  for (const entry of entries) {
    if (entry.path.startsWith(prefix)) files.push({ ...entry, path: entry.path.slice(prefix.length) });
    else warnings.push(leftOut('outside', entry.path, 'it lies outside the skill’s folder'));
  }
  const sourceName = shownPath(filename) || 'Archive';
  return {
    name: first.folder.split('/').at(-1) || sourceName.replace(/\.zip$/i, ''),
    files,
    source: { sourceProvider: 'upload', sourceName, publisher: null },
    warnings,
  };
}
