import { API_BODY_LIMIT, TOO_LARGE } from '../../common/request-limit';

/** Refuses what no request takes: reading a film would hold the page up for minutes before the server could say so. */
export function readAsDataUrl(file: Blob): Promise<string> {
  if ((file.size * 4) / 3 > API_BODY_LIMIT) return Promise.reject(new Error(TOO_LARGE));
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve((reader.result as string | null) ?? '');
    reader.onerror = () => reject(new Error('Failed to read file'));
    reader.readAsDataURL(file);
  });
}

export async function fileToBase64(file: Blob): Promise<string> {
  const url = await readAsDataUrl(file);
  // The address of an empty file may end without its comma.
  return url.includes(',') ? url.slice(url.lastIndexOf(',') + 1) : '';
}
