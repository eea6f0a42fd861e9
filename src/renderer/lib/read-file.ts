export function readAsDataUrl(file: Blob): Promise<string> {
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
