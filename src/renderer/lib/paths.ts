/** Every folder above a path, outermost first. */
export const parentDirs = (path: string): string[] =>
  [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index));

export const baseName = (path: string): string => path.slice(path.lastIndexOf('/') + 1) || path;
