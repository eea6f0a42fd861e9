/** The measures of the file tree, in pixels. */
export const ROW_BASE_PX = 8;
/** For each folder level. */
export const INDENT_PX = 14;

/** Every folder above a path, outermost first. */
export const parentDirs = (path: string): string[] =>
  [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index));

export const baseName = (path: string): string => path.slice(path.lastIndexOf('/') + 1) || path;
