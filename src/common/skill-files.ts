/** Which files a skill may hold, for the pages that edit them and the server that stores them. */
import { compareNames } from './names';

/** Every skill has it; agents read it first. */
export const SKILL_ENTRY_FILE = 'SKILL.md';
export const SKILL_FILE_PATH_MAX = 160;
export const SKILL_IMPORT_MAX_BYTES = 8 * 1024 * 1024;
export const ARCHIVE_TOO_LARGE = `That archive is too large (max ${SKILL_IMPORT_MAX_BYTES / 1024 / 1024}MB).`;

const SKILL_TEXT_EXTENSIONS = new Set(
  (
    'md markdown txt json yaml yml toml ini csv py sh bash zsh js mjs cjs ts tsx jsx sql html css xml go rs java kt rb ' +
    'php c h cpp hpp swift lua r graphql gql'
  ).split(' '),
);
const SKILL_TEXT_NAMES = new Set(['LICENSE', 'NOTICE', 'Makefile', 'Dockerfile', 'Procfile']);

function isSkillTextPath(path: string): boolean {
  const name = path.slice(path.lastIndexOf('/') + 1);
  const dot = name.lastIndexOf('.');
  return SKILL_TEXT_NAMES.has(name) || (dot >= 0 && SKILL_TEXT_EXTENSIONS.has(name.slice(dot + 1).toLowerCase()));
}

/** The path as it is stored. Fails with a sentence when a skill can't have such a file. */
export function normalizeSkillPath(raw: string): string {
  const path = raw
    .trim()
    .replaceAll('\\', '/')
    .replace(/^(\.\/|\/)/, '')
    .replace(/\/+/g, '/');
  if (!path) throw new Error('Skill file path is required');
  if (path.length > SKILL_FILE_PATH_MAX) {
    throw new Error(`Skill file path is too long (max ${SKILL_FILE_PATH_MAX} characters)`);
  }
  const segments = path.split('/');
  if (segments.some((segment) => segment === '..' || segment === ''))
    throw new Error(`Invalid skill file path: ${raw}`);
  if (segments.some((segment) => segment.startsWith('.'))) {
    throw new Error(`Skill file path can't contain hidden segments: ${raw}`);
  }
  if (!isSkillTextPath(path)) throw new Error('Skill files must be text, Markdown, or a supported script');
  return path;
}

/** The entry file first, then the others by their paths. */
export const sortSkillFiles = <T extends { path: string }>(files: readonly T[]): T[] =>
  files.toSorted(
    (a, b) => Number(b.path === SKILL_ENTRY_FILE) - Number(a.path === SKILL_ENTRY_FILE) || compareNames(a.path, b.path),
  );

/** The YAML between two lines of dashes at the top of a Markdown file, and the text after it. Null without both lines. */
export function splitFrontMatter(text: string): { yaml: string; body: string } | null {
  const opening = /^\uFEFF?---[ \t]*\r?\n/.exec(text);
  if (!opening) return null;
  const rest = text.slice(opening[0].length);
  const closing = /^---[ \t]*$/m.exec(rest);
  return closing && { yaml: rest.slice(0, closing.index), body: rest.slice(closing.index + closing[0].length) };
}
