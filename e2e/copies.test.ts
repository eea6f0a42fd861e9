/** What is copied in one place of the app and pasted in another, through the browser's own clipboard. */
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { PloveDesktop } from '../src/common/desktop';
import { agentHref } from '../src/common/room-link';
import { makeRepo } from '../src/main/worker/testing/git-fixture';
import { callAsPerson, composerIn, openRoom } from './agent-app';
import { type DesktopApp, showPage, signIn, startDesktopApp } from './desktop-app';
import { openPanelTab, terminalOf, terminalShows, typeLine } from './panel-steps';
import { storeMessages } from './teammate';

let app: DesktopApp;
let chat: Page;
beforeAll(async () => {
  app = await startDesktopApp({ prepare: (home) => void makeRepo(join(home, 'project'), { 'README.md': 'One\n' }) });
  await signIn(app, { email: 'owner@example.com', name: 'Owner' });
  chat = await app.page();
  await chat.context().grantPermissions(['clipboard-read', 'clipboard-write']);
}, 600_000);
afterAll(() => app?.close());

const CODE = 'if (late) {\n    retry();\n}';
const REPLY = `See [the guide](https://a.example/b_c):\n\`\`\`\n${CODE}\n\`\`\`\n- first\n- second`;
/** The same for a field that knows no formats. */
const WORDS = `See the guide:\n\n${CODE}\nfirst\nsecond`;
const EDIT = [' function pay() {', '-  return go();', '+    return retry();'].join('\n');
const diffPatch = `diff --git a/pay.ts b/pay.ts\n--- a/pay.ts\n+++ b/pay.ts\n@@ -1,2 +1,2 @@\n${EDIT}\n`;
const CHANGED = 'function pay() {\n  return go();\n    return retry();';

async function openWindow(path: string): Promise<Page> {
  const before = app.pages();
  await chat.evaluate(
    (to) => (globalThis as unknown as { ploveDesktop: PloveDesktop }).ploveDesktop.openWindow(to),
    path,
  );
  await expect.poll(() => app.pages().length).toBe(before.length + 1);
  return app.pages().find((page) => !before.includes(page))!;
}

/** Copies as with the mouse, from the first of these words to the last. */
async function copy(within: Locator, from: string, to: string) {
  await within.page().bringToFront();
  await within.evaluate(
    (box, words) => {
      const [first, last] = words.map((text) =>
        [...box.querySelectorAll('*')].filter(({ textContent }) => textContent.includes(text)).at(-1),
      );
      (document.activeElement as HTMLElement).blur();
      getSelection()!.setBaseAndExtent(first!, 0, last!, last!.childNodes.length);
    },
    [from, to],
  );
  await within.page().keyboard.press('Control+c');
}

async function pasteInto(field: Locator): Promise<string> {
  const page = field.page();
  await page.bringToFront();
  await field.click();
  for (const key of ['Control+a', 'Backspace', 'Control+v']) await page.keyboard.press(key);
  return field.evaluate((element) => ('value' in element ? String(element.value) : ''));
}

/** Whether all that stands there can be read on white. */
const isDark = (text: Locator) =>
  text.evaluate((box) =>
    [...box.querySelectorAll('*')].every((part) =>
      getComputedStyle(part)
        .color.match(/\d+/g)!
        .slice(0, 3)
        .some((light) => Number(light) < 170),
    ),
  );

it('what is copied arrives as it was, wherever it is pasted', async () => {
  const { roomId, agentIds } = await openRoom(app, 'Payouts', [{ label: 'Bolt', backend: 'claude-code' }]);
  const said = { roomId, agentId: agentIds[0]!, status: 'done' } as const;
  storeMessages(app, [
    { ...said, role: 'user', content: 'Why?', senderName: 'Owner' },
    { ...said, role: 'tool', toolName: 'Edit', content: 'pay.ts', diffPatch },
    { ...said, role: 'assistant', content: REPLY },
  ]);
  const { doc } = await callAsPerson(app, 'POST', '/docs', { title: 'Plan', content: REPLY });
  await chat.evaluate("localStorage.setItem('plove:theme', 'dark')");
  await showPage(chat, agentHref(roomId, agentIds[0]!));
  await openPanelTab(chat, 'Terminal');
  await typeLine(chat, 'printf "a  b\\n  c\\n"');
  await terminalShows(chat, /a {2}b/);
  const reader = await openWindow(`/docs/${doc.id}`);
  const team = await openWindow(`/room/${roomId}`);
  await team.getByRole('button', { name: 'general', exact: true }).click();
  const space = team.getByRole('textbox', { name: 'Message #general' });
  const editor = (await openWindow('/artifacts/new')).getByLabel('Content');
  const plain = (await openWindow('/issues/new')).getByLabel('Description');
  const white = (await openWindow('/profile')).locator('#white');
  await white.page().getByText('About you').waitFor();
  await white
    .page()
    .evaluate(`document.body.innerHTML = '<div id="white" contenteditable style="background: white">x</div>'`);

  const conversation = chat.locator('[data-conversation]');
  await conversation.getByText('1 file changed').click();
  await conversation.getByText('retry();').last().waitFor();
  const copyTerminal = async () => {
    await chat.bringToFront();
    const line = (await terminalOf(chat)
      .locator('.xterm-rows > div')
      .filter({ hasText: /^ {2}c/ })
      .boundingBox())!;
    await chat.mouse.click(line.x + 30, line.y + 5, { clickCount: 3 });
    await chat.keyboard.press('Control+Shift+c');
  };
  const copySpace = async () => {
    for (const key of ['Control+a', 'Control+c']) await team.keyboard.press(key);
    return team.evaluate('navigator.clipboard.readText()');
  };
  const below = `- second\n\npay.ts\n\`\`\`\n${CHANGED}\n\`\`\``;
  // The last one is copied out of the space's box, where the one before it has arrived.
  for (const [from, copyIt, words, markdown] of [
    ['a terminal', copyTerminal, '  c', '  c'],
    [
      'a diff below a reply',
      () => copy(conversation, 'second', 'return retry();'),
      `second\n\npay.ts\n${CHANGED}`,
      below,
    ],
    ['a doc', () => copy(reader.locator('[data-markdown]'), 'See the guide', 'second'), WORDS, REPLY],
    ['a reply', () => copy(conversation, 'See the guide', 'second'), WORDS, REPLY],
    ['a space’s box', copySpace, REPLY, REPLY],
  ] as const) {
    await copyIt();
    expect([await pasteInto(composerIn(chat)), await pasteInto(plain), await pasteInto(editor)], from).toEqual([
      words,
      words,
      markdown,
    ]);
    await pasteInto(white);
    expect(await isDark(white), from).toBe(true);
    await pasteInto(space);
    expect(await copySpace(), from).toBe(markdown);
  }
});
