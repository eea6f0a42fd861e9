/*
 * Decides how a file can be previewed, what that kind is called and up to which size it is shown.
 * The type is asked first; a type that settles nothing leaves the choice to the extension, through
 * a map built once from `EXTENSIONS`. Labels and size limits depend only on the resulting kind.
 */
import { artifactExtension } from '../code/highlight-language';

export type PreviewKind =
  'image' | 'video' | 'audio' | 'markdown' | 'csv' | 'spreadsheet' | 'pdf' | 'html' | 'code' | 'download';

const EXTENSIONS: [PreviewKind, string][] = [
  ['image', 'png jpg jpeg webp gif svg bmp ico'],
  ['video', 'mp4 webm mov m4v'],
  ['audio', 'mp3 wav ogg m4a aac flac'],
  ['markdown', 'md mdx markdown'],
  ['csv', 'csv tsv'],
  ['spreadsheet', 'xlsx xls'],
  ['pdf', 'pdf'],
  ['html', 'html htm'],
  [
    'code',
    `ts tsx js jsx mjs cjs json jsonc yml yaml toml txt log sh bash zsh py rb go rs java kt swift c h cpp cc hpp cs php
    sql graphql css scss less xml env ini cfg conf dockerfile makefile cmake gradle properties gitignore gitattributes
    editorconfig lock map patch diff prisma`,
  ],
];

/**
 * Splits on any run of whitespace because the list for `code` goes over several lines. An
 * extension listed under two kinds would get the later one.
 */
const BY_EXTENSION = new Map(
  EXTENSIONS.flatMap(([kind, extensions]) => extensions.split(/\s+/).map((extension) => [extension, kind] as const)),
);

/**
 * Keys are in lower case and without parameters, the form to which `previewKindForFile` brings a
 * type. General types such as `application/zip` are left out on purpose of the lookup, so `a.xlsx`
 * sent as a zip is still a spreadsheet by its name.
 */
const BY_TYPE = new Map<string, PreviewKind>([
  ['application/pdf', 'pdf'],
  ['text/html', 'html'],
  ['application/xhtml+xml', 'html'],
  ['text/markdown', 'markdown'],
  ['text/x-markdown', 'markdown'],
  ['text/csv', 'csv'],
  ['text/tab-separated-values', 'csv'],
  ['application/vnd.ms-excel', 'spreadsheet'],
  ['application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', 'spreadsheet'],
]);

/** By the name alone. Names without an extension, such as "LICENSE", are texts. */
export function previewKindForArtifact(name: string): PreviewKind {
  // An extension that isn't listed, such as `zip`, gives `download`; only a missing one gives
  // `code`.
  const extension = artifactExtension(name);
  return extension ? (BY_EXTENSION.get(extension) ?? 'download') : 'code';
}

/** How a file can be shown: its type decides, or its name when the type says nothing. */
export function previewKindForFile(name: string, mime?: string): PreviewKind {
  // Turns `application/json; charset=utf-8` into `application/json`. A missing type becomes an
  // empty string, which matches nothing below and leaves the name to decide.
  const type = (mime ?? '').split(';', 1)[0]!.trim().toLowerCase();
  // Has to come before the test for text: `image/svg+xml` ends in `+xml` and would otherwise be
  // shown as code.
  const media = /^(image|video|audio)\//.exec(type)?.[1];
  if (media) return media as PreviewKind;
  const known = BY_TYPE.get(type);
  if (known) return known;
  const byName = previewKindForArtifact(name);
  // Covers `text/…`, JSON, XML and types built on them, so `a.bin` of type
  // `application/vnd.api+json` is code. Markdown and CSV names are kept, since such files are
  // often sent as plain text. `application/octet-stream` doesn't match, and the name decides.
  const text = /^text\/|^application\/(?:json|xml)$|\+(?:json|xml)$/.test(type);
  return text && byName !== 'markdown' && byName !== 'csv' ? 'code' : byName;
}

/**
 * The `Record` type makes the compiler ask for a label whenever a kind is added.
 */
const LABELS: Record<PreviewKind, string> = {
  image: 'Image',
  video: 'Video',
  audio: 'Audio',
  markdown: 'Markdown',
  code: 'Text',
  csv: 'CSV',
  spreadsheet: 'Spreadsheet',
  pdf: 'PDF',
  html: 'HTML',
  download: 'File',
};

export const previewKindLabel = (kind: PreviewKind): string => LABELS[kind];

/**
 * Counted in decimal, whereas `formatBytes` divides by 1024: a file right at this limit reads as
 * about 1.4 MB.
 */
const TEXT_PREVIEW_MAX_BYTES = 1_500_000;
const BINARY_PREVIEW_MAX_BYTES = 20_000_000;

/** The size in bytes up to which a file is shown. */
export function previewSizeLimit(kind: PreviewKind): number {
  // With an infinite limit, no download can count as too large.
  if (kind === 'download') return Number.POSITIVE_INFINITY;
  return kind === 'markdown' || kind === 'code' || kind === 'csv' ? TEXT_PREVIEW_MAX_BYTES : BINARY_PREVIEW_MAX_BYTES;
}
