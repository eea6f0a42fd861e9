// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { ArdixContext } from '../../../chat/ardix/ardix-context';
import { createStore } from '../../../lib/store';
import { installDesktop } from '../../../testing/desktop';

installDesktop();
vi.mock('../../../api/ask', async (original) => {
  const hang = () => new Promise(() => {});
  const hanging = { fetchAskSettings: hang, fetchAskThreads: hang, fetchAskDigest: hang, streamAsk: hang };
  return { ...(await original<object>()), ...hanging };
});
const { getDraft, NO_TEXT } = await import('../../../state/drafts');
const { createAskStore } = await import('./ask-store');

test('a question that a server never took is there again after the window was closed', () => {
  const ask = createAskStore('team', 'me:ask:team', createStore<ArdixContext | null>(null), () => {});
  const written = () => getDraft(ask.questionIn(null), NO_TEXT).text;
  const leave = ask.mount();
  ask.setQuestion('Who knows the bank?');
  void ask.send();
  expect(written()).toBe('');
  window.dispatchEvent(new Event('pagehide'));
  expect(written()).toBe('Who knows the bank?');
  leave();
});
