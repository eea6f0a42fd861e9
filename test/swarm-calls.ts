/*
 * Sends a tool server one JSON-RPC request over HTTP and takes the result from the event stream
 * that comes back. `callTool` builds on this and keeps just the first text and whether the tool
 * failed.
 */
import type { McpServerSpec } from '../src/common/worker';

/** One request to a tool server, without the handshake that ours doesn't need. Throws unless it is answered. */
export async function requestTools(
  { url, headers }: Pick<McpServerSpec, 'url' | 'headers'>,
  method: string,
  params: object,
) {
  const response = await fetch(url, {
    method: 'POST',
    headers: { ...headers, 'Content-Type': 'application/json', Accept: 'application/json, text/event-stream' },
    body: JSON.stringify({ jsonrpc: '2.0', id: 1, method, params }),
  });
  const text = await response.text();
  const data = /^data: (.*)$/m.exec(text)?.[1];
  // The status is attached to the error so that a caller can tell refusals apart.
  if (!data) throw Object.assign(new Error(`${response.status} ${text}`), { status: response.status });
  return JSON.parse(data).result;
}

export async function callTool(server: Parameters<typeof requestTools>[0], name: string, args: object) {
  const { content, isError } = await requestTools(server, 'tools/call', { name, arguments: args });
  return { text: content[0].text as string, isError: isError === true };
}
