import { expect, onTestFinished, test } from 'vitest';
import type { ChatMessage } from '../../common/chat';
import { SPACE_CHANNEL_ID } from '../../common/message-kinds';
import type { TranscriptPages } from '../../common/transcript-pages';
import { transaction } from '../core/transaction';
import { addMessage, changeMessage } from '../runs/messages';
import { startTestServer } from '../testing/server';

test('of a transcript in pages an edit or a new message changes only its own, also in a long one', async () => {
  const server = await startTestServer();
  onTestFinished(() => server.close());
  const owner = await server.person('Owner');
  const roomId = (await owner.call('POST', '/rooms', { name: 'Long' })).body.id;
  const path = `/rooms/${roomId}/export?summary=0`;
  const say = (content: string) =>
    addMessage(server.ctx, { roomId, agentId: SPACE_CHANNEL_ID, role: 'user', status: 'done', content });
  const list = async () => (await owner.call<TranscriptPages>('GET', `${path}&pages=1`)).body;
  const messagesIn = async (pages: TranscriptPages['pages']) => {
    const parts: ChatMessage[] = [];
    for (const { from, until } of pages) {
      parts.push(...(await owner.call('GET', `${path}&from=${from}&until=${until}`)).body.messages);
    }
    return parts;
  };
  const whole = async (): Promise<ChatMessage[]> => (await owner.call('GET', path)).body.messages;
  const addMany = (count: number) =>
    transaction(server.ctx, () => {
      for (let n = 0; n < count; n++) say(`${n} `.repeat(200));
    });

  expect(await list()).toMatchObject({ room: { id: roomId, agents: [] }, pages: [], isWhole: true });
  addMany(900);
  let before = await list();
  expect(before).toMatchObject({ isWhole: true, pages: { 0: { from: 0 } } });
  expect(await messagesIn(before.pages)).toEqual(await whole());

  const changedPages = async () => {
    const now = await list();
    const known = before.pages.map((page) => JSON.stringify(page));
    before = now;
    return now.pages.filter((page) => !known.includes(JSON.stringify(page)));
  };
  const { id } = (await whole())[450]!;
  changeMessage(server.ctx, id, { content: 'Edited' });
  const edited = await changedPages();
  expect((await messagesIn(edited)).map((message) => message.id)).toContain(id);
  // It may have begun a page, or begin one now.
  expect(edited.length).toBeLessThanOrEqual(2);

  addMany(1500);
  before = await list();
  expect(before.isWhole).toBe(false);
  expect((await messagesIn(before.pages)).slice(-2000)).toEqual(await whole());
  const last = say('New');
  const added = await changedPages();
  expect(added).toHaveLength(1);
  expect((await messagesIn(added)).at(-1)).toMatchObject({ id: last.id, content: 'New' });
});
