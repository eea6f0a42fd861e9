/*
 * Sets up a running test server with a team and a played machine, and returns helpers for asking
 * questions in two ways. One goes over HTTP, where events and ask drain the stream to its end. The
 * other goes through a room from openRoom, whose helpers emit on a window's socket and then poll
 * the messages that the window has received. All rooms share the one machine and its growing list
 * of prompts.
 */
import { vi } from 'vitest';
import type { AskRequest } from '../../common/api/ask';
import type { AskMessage, AskStreamEvent } from '../../common/ask';
import type { ChatMessage, SpaceMeta } from '../../common/chat';
import type { ServerConfig } from '../core/config';
import { askEvents } from './ask-events';
import { teamOf } from './integrations';
import { enter, NEW_AGENT, playAgents, type TestWindow } from './room';
import { startTestServer, type TestPerson } from './server';

/**
 * Polls every 5 ms, so that waiting adds little to a test; Vitest's default timeout still applies.
 */
const SOON = { interval: 5 };

/** A team of an owner and a member, with space chat captured and a machine whose agents say what they are told. */
export async function startAskWorld(
  config?: Partial<ServerConfig>,
  answers?: NonNullable<Parameters<typeof playAgents>[2]>['answers'],
) {
  const server = await startTestServer({ config });
  const [owner, member] = [await server.person('Owner'), await server.person('Member')];
  const orgId = await teamOf(owner, member);
  const machine = await playAgents(owner, 'laptop', { answers });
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
    // The last event decides. Any other type is thrown as JSON, so that the failed test shows what
    // the server sent.
    if (last.type !== 'done') throw new Error(JSON.stringify(last));
    return last.message;
  }

  /** Emits a message, and answers it once it is shown. A refusal is thrown. */
  async function send(window: TestWindow, text: string, event: string, ...args: unknown[]): Promise<ChatMessage> {
    // Both are noted before the emit. When "hi" is sent twice, the first message's id is already
    // known, so only the second counts as shown, and an older error isn't taken for a refusal of
    // this message.
    const [known, errors] = [new Set(window.messages.map(({ id }) => id)), window.errors.length];
    window.socket.emit(event, ...args);
    const shown = () => window.messages.find(({ id, content }) => !known.has(id) && content === text);
    await vi.waitUntil(() => shown() || window.errors.length > errors, SOON);
    if (!shown()) throw new Error(window.errors.at(-1));
    return shown()!;
  }

  // Only a message later than the question counts, so the reply to an earlier question is passed
  // over.
  const answerTo = (window: TestWindow, question: ChatMessage) =>
    vi.waitUntil(() => window.messages.find(({ senderName, ts }) => senderName === 'Ardix' && ts > question.ts), SOON);

  async function openRoom(name: string, visibility = 'team') {
    const id: string = (await owner.call('POST', '/rooms', { name, orgId, visibility })).body.id;
    const seat = { ...NEW_AGENT, machineId: machine.id };
    const agentId: string = (await owner.call('POST', `/rooms/${id}/agents`, seat)).body.id;
    const host = await enter(owner, id);
    const post = (text: string, space: SpaceMeta = {}, window = host) =>
      send(window, text, 'space-message', text, { space });
    return {
      id,
      agentId,
      host,
      // The invite has to be redeemed before the person enters, as the join is what gives them
      // their role in the room.
      async admit(person: TestPerson, role = 'editor') {
        const { code } = (await owner.call('POST', `/auth/${id}/invite`, { role })).body;
        await person.call('POST', `/auth/invite/${code}/join`);
        return enter(person, id);
      },
      post,
      /** What Ardix answers to a post. */
      askInSpace: async (text: string, space?: SpaceMeta, window = host) =>
        answerTo(window, await post(text, space, window)),
      /** What Ardix answers in the agent's chat. */
      askInChat: async (text: string) => answerTo(host, await send(host, text, 'plove-message', agentId, text)),
      /** A run that is under way. */
      async begin(request: string, space?: SpaceMeta, window = host) {
        // The count before the start is the index of the new prompt: with two prompts there, it
        // waits for machine.prompts[2]. Runs must therefore be begun one after the other, since
        // two starts that read the same count would wait for the same entry.
        const earlier = machine.prompts.length;
        await window.begin(agentId, request, { space });
        const run = await vi.waitUntil(() => machine.prompts[earlier], SOON);
        return {
          run,
          // Returns once the host's window shows the agent as idle, also when another window began
          // the run. A test can then go on without overtaking the end of this run.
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
    // What is in `more` is spread last, so a scope or kind given there replaces "shared" or
    // "note".
    async remember(title: string, content: string, more: object = {}, person = owner): Promise<string> {
      const memory = { scope: 'shared', kind: 'note', title, content, ...more };
      return (await person.call('POST', `/brain/${orgId}/memories`, memory)).body.memory.id;
    },
  };
}

/**
 * Derived from what the function returns, so a helper added there needs no second declaration.
 */
export type AskWorld = Awaited<ReturnType<typeof startAskWorld>>;
export type AskRoom = Awaited<ReturnType<AskWorld['openRoom']>>;
