/*
 * Kills a real server process again and again while a scripted program in the place of claude
 * writes numbered steps, and checks that no message is lost, doubled or out of order. A socket
 * client plays a page that stays open: it gathers the messages and creates a file for each step
 * seen, which lets the program go on. A last file named stop ends the program. Then both the
 * server's export and the client's own collection must equal the sequence worked out from the
 * number of steps.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { io, type Socket } from 'socket.io-client';
import { afterEach, expect, test, vi } from 'vitest';
import type { ChatMessage } from '../src/common/chat';
import type { MessagePage } from '../src/server/runs/messages';
import { nextEvent } from '../src/server/testing/server';
import { createStandInHome, type StandInHome } from '../test/stand-in-home';
import { type ServerProcess, startServerProcess } from './server-process';

const KILLS = 20;

/**
 * Writes a sentence and runs a command, over and over, until the file "stop" is there. It stays at most 15 steps ahead
 * of what the page has seen: however long the server is away, its worker can keep that much.
 */
const AGENT = `
import { existsSync } from 'node:fs';
const say = (line) => console.log(JSON.stringify(line));
const event = (event) => say({ type: 'stream_event', event });
const pause = () => new Promise((next) => setTimeout(next, 4));
say({ type: 'system', subtype: 'init', session_id: 's1', tools: [] });
let step = 0;
for (; !existsSync('stop'); step++) {
  while (step >= 15 && !existsSync('seen-' + (step - 15))) await pause();
  const text = 'This is step ' + step + ' of the work.';
  const id = 'call-' + step;
  event({ type: 'message_start', message: { id: 'message-' + step } });
  event({ type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } });
  for (const word of text.split(/(?<= )/)) {
    event({ type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: word } });
    await pause();
  }
  const call = { type: 'tool_use', id, name: 'Bash', input: { command: 'echo ' + step } };
  say({ type: 'assistant', message: { id: 'message-' + step, content: [{ type: 'text', text }] } });
  say({ type: 'assistant', message: { id: 'message-' + step, content: [call] } });
  await pause();
  say({ type: 'user', message: { content: [{ type: 'tool_result', tool_use_id: id, content: String(step) }] } });
  await pause();
}
say({ type: 'result', subtype: 'success', session_id: 's1', result: String(step) });
`;

let home: StandInHome;
let server: ServerProcess | undefined;
const sockets: Socket[] = [];

// Sockets go first, or they would keep trying to reconnect to the stopped server. The folder goes
// last, when the server no longer needs it.
afterEach(() => {
  for (const socket of sockets) socket.disconnect();
  server?.stop();
  home.remove();
});

test(`the server is killed ${KILLS} times while an agent works, and the chat has every message once`, async () => {
  home = createStandInHome();
  const folder = join(home.path, 'project');
  mkdirSync(folder);
  writeFileSync(join(home.path, 'agent.mjs'), AGENT);
  // With exec, node takes the place of the shell, so a signal to the process reaches the program
  // itself.
  home.program('claude', `exec '${process.execPath}' '${join(home.path, 'agent.mjs')}'`);

  server = await startServerProcess(join(home.path, 'server'));
  const { url, token, call, worker } = server;
  const { id: roomId } = await call('POST', '/rooms', { name: 'Session' });
  // Asked again until the answer has an id.
  const agent = await vi.waitUntil(async () => {
    const seat = { label: 'Bolt', backend: 'claude-code', runtime: 'local', authMode: 'cli', repoPath: folder };
    const added = await call('POST', `/rooms/${roomId}/agents`, { ...seat, machineId: worker.workerId });
    return added.id as string | undefined;
  });

  /** What a page would show that stays open through it all. */
  const shown = new Map<string, ChatMessage>();
  let seen = 0;
  // Lays the new version over the held one, so fields it lacks are kept. "$ echo 7" writes every
  // file still missing up to seen-7, and that releases step 22, which is 15 further on. For other
  // messages step is NaN, the comparison is false and nothing is written.
  const put = (message: ChatMessage) => {
    shown.set(message.id, { ...shown.get(message.id), ...message });
    const step = Number(/^\$ echo (\d+)/.exec(message.content ?? '')?.[1]);
    while (seen <= step) writeFileSync(join(folder, `seen-${seen++}`), '');
  };
  // Short delays in milliseconds, so the page is soon back between two kills.
  const quickly = { reconnectionDelay: 30, reconnectionDelayMax: 100 };
  const page = io(url, { query: { roomId }, auth: { token }, transports: ['websocket'], ...quickly });
  sockets.push(page);
  /** A snapshot holds only the newest messages: a page that comes back after the worker may have missed more. */
  const gaps: number[] = [];
  // If more exists and even the first message here is unknown, something before it may be missing.
  // This has to be checked before put, which would make that message known.
  const take = (messages: ChatMessage[], hasMore: boolean) => {
    if (hasMore && !shown.has(messages[0]!.id)) gaps.push(messages[0]!.ts);
    messages.forEach(put);
  };
  page.on('room-snapshot', ({ messages, hasMoreHistory }) => take(messages, hasMoreHistory));
  page.on('chat-message', put);
  // Brings the whole text so far, so it replaces the content. A delta for an unknown message is
  // dropped.
  page.on('chat-delta', (id, content, status) => {
    const held = shown.get(id);
    if (held) put({ ...held, content, status });
  });
  let status = '';
  page.on('agent-status', (_agent, now) => {
    status = now;
  });
  await vi.waitUntil(() => page.connected);
  page.emit('plove-message', agent, 'Work', null);

  for (let kill = 0; kill < KILLS; kill++) {
    const before = shown.size;
    // With 10 messages before, it waits for at least 15, so every round makes progress after the
    // last restart.
    await vi.waitUntil(() => status === 'running' && shown.size > before + 4, { interval: 5 });
    // Somewhere in a sentence, a call, or between them.
    await delay(Math.random() * 60);
    await server.kill();
    await delay(Math.random() * 100);
    // The address must stay the same, because the page reconnects to the old one.
    expect(await server.startAgain()).toBe(url);
  }
  await vi.waitUntil(() => page.connected && worker.status().state === 'connected');
  writeFileSync(join(folder, 'stop'), '');
  await vi.waitUntil(() => status === 'idle');
  // A page of history may itself begin after a gap, and take then adds another entry, so this goes
  // on until known messages are reached. Only one request is out at a time, so the next answer
  // belongs to it.
  while (gaps.length > 0) {
    page.emit('load-chat-history', { beforeTs: gaps.pop() });
    const { messages, hasMore } = await nextEvent<MessagePage>(page, 'chat-history-page');
    take(messages, hasMore);
  }

  const { messages } = (await call('GET', `/rooms/${roomId}/export`)) as { messages: ChatMessage[] };
  // One message is the person's and each step makes two, so 43 messages are 21 steps, the fewest
  // that pass with 20 kills.
  const steps = (messages.length - 1) / 2;
  expect(steps).toBeGreaterThan(KILLS);
  const expected = Array.from({ length: steps }, (_, step) => [
    `This is step ${step} of the work.`,
    `$ echo ${step}\n\n${step}`,
  ]).flat();
  expect(messages.map(({ content }) => content)).toEqual(['Work', ...expected]);
  // No message may be left in an unfinished state by a kill.
  expect(new Set(messages.map((message) => message.status))).toEqual(new Set([undefined, 'done']));
  // Sorted by time, because messages from the gaps were added to the map late.
  expect([...shown.values()].sort((a, b) => a.ts - b.ts).map(({ content }) => content)).toEqual(['Work', ...expected]);
});
