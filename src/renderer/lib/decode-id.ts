/**
 * An id out of an address that a message names, ready to be encoded into a request. Nothing for one that would lead
 * the request elsewhere, or that isn't valid percent-encoding.
 */
export function decodeId(part: string | undefined): string | null {
  try {
    const id = decodeURIComponent(part ?? '');
    return id === '' || id === '.' || id === '..' ? null : id;
  } catch {
    return null;
  }
}
