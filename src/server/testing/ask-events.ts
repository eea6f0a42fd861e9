/*
 * Posts a question to a running server and yields the parsed events of its streamed reply, each as
 * soon as its frame is complete.
 */
import type { AskRequest } from '../../common/api/ask';
import type { AskStreamEvent } from '../../common/ask';
import type { TestPerson } from './server';

/** The events of an answer as they arrive. A refusal is thrown as its status and sentence. */
export async function* askEvents(
  url: string,
  { token }: Pick<TestPerson, 'token'>,
  orgId: string,
  request: AskRequest,
): AsyncGenerator<AskStreamEvent> {
  const response = await fetch(`${url}/api/ask-nuvra/${orgId}/ask`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
    body: JSON.stringify(request),
  });
  if (!response.ok) throw new Error(`${response.status} ${((await response.json()) as { error: string }).error}`);
  let rest = '';
  for await (const text of response.body!.pipeThrough(new TextDecoderStream())) {
    const frames = (rest + text).split('\n\n');
    // A chunk may stop inside a frame. Of "data: {}", a blank line and "da", the first part is
    // parsed and "da" waits for the next chunk.
    rest = frames.pop()!;
    for (const frame of frames) yield JSON.parse(frame.slice('data: '.length));
  }
}
