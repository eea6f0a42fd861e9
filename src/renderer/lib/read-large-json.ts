const SLICE_BYTES = 256 * 1024;

/** `response.json()` decodes a body in one task, which for megabytes holds up the page. This takes a task per slice. */
export async function readLargeJson(response: Response): Promise<unknown> {
  if (Number(response.headers.get('Content-Length')) <= SLICE_BYTES) return response.json();
  const body = await response.blob();
  const decoder = new TextDecoder();
  let text = '';
  for (let start = 0; start < body.size; start += SLICE_BYTES) {
    text += decoder.decode(await body.slice(start, start + SLICE_BYTES).arrayBuffer(), { stream: true });
  }
  return JSON.parse(text + decoder.decode());
}
