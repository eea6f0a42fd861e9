/*
 * Picks an icon and a colour tone for a file from its name alone, without looking at type or
 * content. `fileGlyph` takes the first fitting row of `GLYPHS`, then tries `CODE_TONES`, and ends
 * with a plain file in the subtle tone. `FileGlyph` turns that tone into a class through `TONES`.
 * Folders take a path of their own and depend only on whether they are open.
 */
import {
  Database,
  File,
  FileArchive,
  FileBraces,
  FileCode,
  FileCog,
  FileImage,
  FileLock,
  FilePlay,
  FileTerminal,
  FileText,
  Folder,
  FolderOpen,
  type LucideIcon,
} from 'lucide-react';
import { cn } from '../../lib/cn';
import { artifactBasename, artifactExtension } from '../code/highlight-language';

/**
 * The class names are written out in full because Tailwind finds them by scanning the source; a
 * name put together from the tone at run time would get no style.
 */
const TONES = {
  subtle: 'text-muted',
  success: 'text-success',
  warning: 'text-warning',
  violet: 'text-violet',
  accent: 'text-accent',
  lime: 'text-lime',
  orange: 'text-orange',
  danger: 'text-danger',
};
type Tone = keyof typeof TONES;

/**
 * Needed for names whose extension isn't `lock`: `package-lock.json` would otherwise count as
 * JSON. The pattern is in lower case without an `i` flag, so it relies on `artifactBasename`
 * giving lower case.
 */
const LOCKFILES =
  /^(?:package-lock\.json|pnpm-lock\.yaml|yarn\.lock|bun\.lockb|cargo\.lock|gemfile\.lock|poetry\.lock|composer\.lock)$/;

/**
 * Reached only when no row of `GLYPHS` fits. All of these share the `FileCode` icon and differ in
 * tone alone.
 */
const CODE_TONES: [Tone, RegExp][] = [
  ['accent', /^(?:tsx?|go|c|h|cpp|lua|dart)$/],
  ['warning', /^(?:jsx?|mjs|cjs)$/],
  ['lime', /^py$/],
  ['orange', /^(?:rs|java|swift|html|svelte)$/],
  ['danger', /^rb$/],
  ['violet', /^(?:kt|cs|php|css|scss|less|graphql)$/],
  ['success', /^vue$/],
];

interface Glyph {
  icon: LucideIcon;
  tone: Tone;
}

/** The first row that fits wins; each tests the extension and the whole name. */
const GLYPHS: [(extension: string, base: string) => boolean, LucideIcon, Tone][] = [
  [(extension, base) => extension === 'lock' || LOCKFILES.test(base), FileLock, 'subtle'],
  [
    (extension, base) => /^(?:sh|bash|zsh|fish|ps1)$/.test(extension) || /^(?:docker|make)file$/.test(base),
    FileTerminal,
    'success',
  ],
  [(extension) => /^jsonc?$/.test(extension), FileBraces, 'warning'],
  [(extension) => /^(?:png|jpe?g|gif|webp|svg|bmp|ico|avif)$/.test(extension), FileImage, 'violet'],
  [(extension) => /^(?:mp4|webm|mov|m4v)$/.test(extension), FilePlay, 'violet'],
  [(extension) => /^(?:zip|tar|gz|tgz|bz2|xz|7z|rar|jar)$/.test(extension), FileArchive, 'subtle'],
  [(extension) => /^(?:sql|db|sqlite|prisma)$/.test(extension), Database, 'accent'],
  [(extension) => /^mdx?$/.test(extension), FileText, 'accent'],
  [
    (extension, base) =>
      /^(?:markdown|txt|rst|log)$/.test(extension) || /^(?:readme|license|changelog|contributing)/.test(base),
    FileText,
    'subtle',
  ],
  [
    (extension, base) =>
      /^(?:ya?ml|toml|ini|cfg|conf|properties|env)$/.test(extension) || (base.startsWith('.') && !extension),
    FileCog,
    'subtle',
  ],
];

/**
 * The order of rows decides overlaps. `package-lock.json` stops at the lock row and is subtle, not
 * in the warning tone of JSON. `README.md` stops at the Markdown row and is accent, before the row
 * for names that begin with "readme". `a.vue` fits no row and gets its tone from `CODE_TONES`.
 */
export function fileGlyph(name: string): Glyph {
  const extension = artifactExtension(name);
  const base = artifactBasename(name);
  const row = GLYPHS.find(([fits]) => fits(extension, base));
  if (row) return { icon: row[1], tone: row[2] };
  const code = CODE_TONES.find(([, extensions]) => extensions.test(extension));
  return code ? { icon: FileCode, tone: code[0] } : { icon: File, tone: 'subtle' };
}

/** The icon of a file by its name, in the tone of its kind unless `mono`. */
export function FileGlyph({ name, className, mono = false }: { name: string; className?: string; mono?: boolean }) {
  // Renamed to `Icon` because JSX takes a lower-case tag for an HTML element.
  const { icon: Icon, tone } = fileGlyph(name);
  return <Icon size={14} className={cn('shrink-0', mono ? 'text-secondary' : TONES[tone], className)} />;
}

export function FolderGlyph({ open, className }: { open: boolean; className?: string }) {
  const Icon = open ? FolderOpen : Folder;
  return <Icon size={14} className={cn('shrink-0 text-muted', className)} />;
}
