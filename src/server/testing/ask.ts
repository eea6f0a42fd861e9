import { vi } from 'vitest';
import type { AskRequest } from '../../common/api/ask';
import type { AskMessage, AskStreamEvent } from '../../common/ask';
import type { ChatMessage, SpaceMeta } from '../../common/chat';
import type { ServerConfig } from '../core/config';
import { teamOf } from './integrations';
import { enter, NEW_AGENT, playAgents, type TestWindow } from './room';
import { startTestServer, type TestPerson } from './server';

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
    rest = frames.pop()!;
    for (const frame of frames) yield JSON.parse(frame.slice('data: '.length));
  }
}

/** A team of an owner and a member, with space chat captured and a machine whose agents say what they are told. */
export async function startAskWorld(config?: Partial<ServerConfig>) {
  const server = await startTestServer({ config });
  const [owner, member] = [await server.person('Owner'), await server.person('Member')];
  const orgId = await teamOf(owner, member);
  const machine = await playAgents(owner, 'laptop');
  await owner.call('PATCH', `/brain/${orgId}/settings`, { spaceCapture: true });
  const base = `/ask-nuvra/${orgId}`;
  const stream = (person: TestPerson, request: AskRequest) => askEvents(server.url, person, orgId, request);

  async function events(person: TestPerson, request: AskRequest): Promise<AskStreamEvent[]> {
    const all: AskStreamEvent[] = [];
    for await (const event of stream(person, request)) all.push(event);
    return all;
  }

  async function ask(person: TestPerson, question: string, more?: Partial<AskRequest>): Promise<AskMessage> {
    const last = (await events(person, { question, ...more })).at(-1)!;
    if (last.type !== 'done') throw new Error(JSON.stringify(last));
    return last.message;
  }

  /** Emits something, and answers the first new message that fits. A refusal is thrown. */
  async function send(window: TestWindow, fits: (message: ChatMessage) => boolean, event: string, ...args: unknown[]) {
    const [known, errors] = [new Set(window.messages.map(({ id }) => id)), window.errors.length];
    window.socket.emit(event, ...args);
    const shown = () => window.messages.find((message) => !known.has(message.id) && fits(message));
    await vi.waitUntil(() => shown() || window.errors.length > errors, { interval: 5 });
    if (!shown()) throw new Error(window.errors.at(-1));
    return shown()!;
  }

  async function openRoom(name: string, visibility = 'team') {
    const id: string = (await owner.call('POST', '/rooms', { name, orgId, visibility })).body.id;
    const seat = { ...NEW_AGENT, machineId: machine.id };
    const agentId: string = (await owner.call('POST', `/rooms/${id}/agents`, seat)).body.id;
    const host = await enter(owner, id);
    const isAnswer = ({ senderName }: ChatMessage) => senderName === 'Ardix';
    return {
      id,
      agentId,
      host,
      async admit(person: TestPerson, role = 'editor') {
        const { code } = (await owner.call('POST', `/auth/${id}/invite`, { role })).body;
        await person.call('POST', `/auth/invite/${code}/join`);
        return enter(person, id);
      },
      post: (text: string, space: SpaceMeta = {}, window = host) =>
        send(window, ({ content }) => content === text, 'space-message', text, { space }),
      /** What Ardix answers to a post. */
      askInSpace: (text: string, space: SpaceMeta = {}, window = host) =>
        send(window, isAnswer, 'space-message', text, { space }),
      /** What Ardix answers in the agent's chat. */
      askInChat: (text: string, window = host) => send(window, isAnswer, 'plove-message', agentId, text),
      /** A run that is under way. */
      async begin(request: string, space?: SpaceMeta) {
        const prompt = machine.nextPrompt();
        host.socket.emit('plove-message', agentId, request, { space });
        const run = await prompt;
        await vi.waitUntil(() => host.statuses[agentId] === 'running');
        return {
          run,
          async end(result: string) {
            machine.say(run, { kind: 'assistant_final', text: result }, { kind: 'done', result });
            await vi.waitUntil(() => host.statuses[agentId] === 'idle');
          },
        };
      },
    };
  }

  return {
    server,
    owner,
    member,
    orgId,
    machine,
    base,
    stream,
    events,
    ask,
    openRoom,
    set: (settings: object) => owner.call('PATCH', `${base}/settings`, settings),
    async remember(title: string, content: string, more: object = {}, person = owner): Promise<string> {
      const memory = { scope: 'shared', kind: 'note', title, content, ...more };
      return (await person.call('POST', `/brain/${orgId}/memories`, memory)).body.memory.id;
    },
  };
}

export type AskWorld = Awaited<ReturnType<typeof startAskWorld>>;
export type AskRoom = Awaited<ReturnType<AskWorld['openRoom']>>;
