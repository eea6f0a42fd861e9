const PIECE_BYTES = 64 * 1024;
const TASK_MS = 8;
/** Can't stand inside a JSON string, where its second quote would be escaped. */
const BETWEEN_RECORDS = '},{"id":';

/** Not a timer, which a hidden window holds back. */
const nextTask = () =>
  new Promise((resume) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => resume(port1.close());
    port2.postMessage(null);
  });

/**
 * Parses a body of the form `{"name":[…]}` piece by piece over several tasks: megabytes in one go would freeze the
 * page. The records begin with their `id` and hold no records themselves.
 */
export async function readLongList(response: Response, name: string): Promise<unknown> {
  const head = `{"${name}":[`;
  const reader = response.body!.getReader();
  const decoder = new TextDecoder();
  const records: unknown[] = [];
  let text = '';
  let taskStart = performance.now();
  for (let read = await reader.read(); !read.done; read = await reader.read()) {
    for (let at = 0; at < read.value.length; at += PIECE_BYTES) {
      text += decoder.decode(read.value.subarray(at, at + PIECE_BYTES), { stream: true });
      const end = text.startsWith(head) ? text.lastIndexOf(BETWEEN_RECORDS) : -1;
      if (end < 0) continue;
      records.push(...JSON.parse(`[${text.slice(head.length, end + 1)}]`));
      text = head + text.slice(end + 2);
      if (performance.now() - taskStart < TASK_MS) continue;
      await nextTask();
      taskStart = performance.now();
    }
  }
  const rest = JSON.parse(text + decoder.decode());
  return { ...rest, [name]: records.concat(rest[name]) };
}
