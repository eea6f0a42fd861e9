const KB = 1024;
const MB = KB * KB;

/** "1.5 MB", with `kilobytes` decimals below a megabyte; "" for a size that isn't known. */
export function formatBytes(bytes: number, kilobytes: (kb: number) => string = (kb) => kb.toFixed(1)): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return '';
  if (bytes < KB) return `${bytes} B`;
  return bytes < MB ? `${kilobytes(bytes / KB)} KB` : `${(bytes / MB).toFixed(1)} MB`;
}
