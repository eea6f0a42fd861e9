/*
 * Measures a room with a long history: opening and scrolling a space, jumping to an old reply,
 * folding one more message into the timeline, and which posts render again. It also times the
 * inbox of a large team. The history is written to the store first, then loaded by the page up to
 * its oldest result, and the later steps depend on that. Most measurements use the desktop app's
 * page, but the fold runs directly in this process. The inbox comes last, because it adds many
 * people and messages.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { callAsPerson } from '../e2e/agent-app';
import { type DesktopApp, showSessions, signIn, startDesktopApp } from '../e2e/desktop-app';
import { addTeammate, storeMessages, type Teammate, withStore } from '../e2e/teammate';
import type { ChatMessage } from '../src/common/chat';
import type { RunPromptPayload } from '../src/common/worker';
import { buildSpaceTimeline, reuseUnchanged } from '../src/renderer/room/spaces/timeline';
import { createPerson } from '../src/server/accounts/people';
import { sendDirectMessage } from '../src/server/dms/direct-message';
import type { NewMessage } from '../src/server/runs/messages';
import { longestTask, painted } from './support/long-tasks';
import { addPlayedAgent } from './support/played-agent';
import { renderedBy } from './support/rendered-by';

/**
 * Makes 4000 messages, of which 2000 are posts.
 */
const TURNS = 1000;
const OPEN_MS = 300;
const TASK_MS = 50;
const FOLD_MS = 5;
/**
 * Counts the owner and the editor, so 298 more people are created.
 */
const TEAM = 300;
const DIRECT_MESSAGES = 100_000;
const INBOX_MS = 20;
/** Other programs can only add to what we cost, so the best round counts. */
const ROUNDS = 5;

const SENTENCE =
  'Each attempt carries the same `key`, so the bank settles a payout **once**, whatever the network does. ';
const PATCH = `diff --git a/pay.ts b/pay.ts\nindex 1a..2b\n--- a/pay.ts\n+++ b/pay.ts\n@@ -1,0 +1,200 @@\n${'+const attempts = 5;\n'.repeat(200)}`;

/**
 * Sorts the given array in place. Of 25 times it takes index 12; of 50 it takes index 25, the
 * upper of the two in the middle.
 */
const middle = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1]!;
/**
 * The text is rounded, the comparison isn't: 5.04 against a limit of 5 reads "5 ms" and still
 * fails.
 */
const figure = (name: string, value: number, limit: number, unit = ' ms') => ({
  name,
  value: `${+value.toFixed(1)}${unit}`,
  limit: `${limit}${unit}`,
  ok: value <= limit,
});

/** Each turn is four messages and two posts: a task, a command, an edit and the result. The last task hands on the first result. */
const turns = (roomId: string, agentId: string, senderUserId: string): NewMessage[] =>
  Array.from({ length: TURNS }, (_, n): NewMessage[] => {
    const own = { roomId, agentId, status: 'done' } as const;
    // Points from the last turn to the very first result, the longest jump that this history
    // allows.
    const handoff = n === TURNS - 1 ? { agentId, messageId: 'result0' } : undefined;
    return [
      {
        ...own,
        role: 'user',
        senderUserId,
        senderName: 'Editor',
        content: `Take step ${n}, @Owner.`,
        space: { origin: 'space', handoff },
      },
      { ...own, role: 'tool', toolName: 'Bash', content: `$ npm test\n\n${'ok\n'.repeat(40)}` },
      { ...own, role: 'tool', toolName: 'Edit', content: 'pay.ts', diffPatch: PATCH },
      { ...own, role: 'assistant', id: `result${n}`, content: `Result ${n}. ${SENTENCE.repeat(1 + (n % 5))}` },
    ];
  }).flat();

function foldTime(stored: ChatMessage[]): number {
  // The same id as the agent of the added steps, so they belong to an agent that is at work.
  const running = new Set(['other']);
  let messages = stored;
  let timeline = buildSpaceTimeline(messages, running);
  return middle(
    Array.from({ length: 50 }, (_, n) => {
      // Copies the edit of the first turn, diff included, under a new id. The array is new but the
      // earlier messages stay the same objects, and this happens before the clock starts. Over 50
      // rounds the list grows from 4000 to 4050.
      messages = [...messages, { ...stored[2]!, id: `step${n}`, agentId: 'other', ts: Date.now() }];
      const start = performance.now();
      // Each result is the base of the next round, as in a window that stays open, so finding what
      // can be reused is part of the time.
      timeline = reuseUnchanged(timeline, buildSpaceTimeline(messages, running));
      return performance.now() - start;
    }),
  );
}

/**
 * Code for the page, as text. Elements are looked up anew at each call, because rows come and go
 * while scrolling. `post` puts the key into the selector without quotes, so it has to be a plain
 * identifier such as `result0`.
 */
const HELPERS = `
  const frame = () => new Promise(requestAnimationFrame);
  const view = () => document.querySelector('[data-row]').closest('.overflow-y-auto');
  const post = (key) => document.querySelector('[data-post-key=' + key + ']');
  const choose = (name) => document.querySelector('[data-section=spaces] [aria-label=' + name + ']').click();`;
/**
 * The async function lets the code await and return, and keeps the helpers' names from clashing
 * between calls.
 */
const inPage = <T>(page: Page, code: string) => page.evaluate(`(async () => { ${HELPERS} ${code} })()`) as Promise<T>;

/**
 * Goes to the empty space first, so that each round opens the full one afresh. The clock runs
 * inside the page and stops when the last result is there and painted, which leaves out the way
 * between the two processes.
 */
const openingTime = (page: Page) =>
  inPage<number>(
    page,
    `choose('empty');
    await new Promise((done) => setTimeout(done, 300));
    const start = performance.now();
    choose('general');
    while (!post('result${TURNS - 1}')) await frame();
    ${painted}
    return performance.now() - start;`,
  );

/** Up by 5 screens a second. */
const SCROLL = `${HELPERS} for (let n = 0; n < 240; n++) { view().scrollTop -= 75; await frame(); }`;

async function inboxTime(app: DesktopApp, editor: Teammate, orgId: string): Promise<number> {
  const peers = withStore(app, ({ db }) =>
    Array.from({ length: TEAM - 2 }, (_, n) => {
      const { id } = createPerson(db, { email: `member${n}@example.com`, name: `Member ${n}`, password: 'none' })!;
      db.prepare("INSERT INTO members (org_id, person_id, role, joined_at) VALUES (?, ?, 'member', 0)").run(orgId, id);
      return id;
    }),
  );
  // In short transactions with pauses, so that the running server gets its turn.
  for (let sent = 0; sent < DIRECT_MESSAGES; await delay(150)) {
    // 20 transactions of 5000. `sent` counts on across them, so the total has to stay a multiple
    // of 5000. The 298 peers take turns and send 335 or 336 messages each.
    withStore(app, (ctx) => {
      for (const end = sent + 5000; sent < end; sent++) {
        sendDirectMessage(ctx, { orgId, personId: peers[sent % peers.length]!, peerId: editor.id }, SENTENCE);
      }
    });
  }
  const times: number[] = [];
  for (let round = 0; round < 25; round++) {
    const start = performance.now();
    const { conversations } = await editor.call('GET', `/dms?orgId=${orgId}`);
    times.push(performance.now() - start);
    // Everybody but the editor: the 298 peers and the owner.
    if (conversations.length !== TEAM - 1) throw new Error('The inbox lacks members.');
  }
  return middle(times);
}

export async function run() {
  const app = await startDesktopApp();
  // Declared out here so that `finally` can close it, even if the start fails before it exists.
  let editor: Teammate | undefined;
  try {
    await signIn(app, { email: 'owner@example.com', name: 'Owner' });
    const page = await app.page();
    editor = addTeammate(app, 'Editor');
    const orgId: string = (await editor.call('POST', '/orgs', { name: 'Acme' })).org.id;
    const { code } = (await editor.call('POST', `/orgs/${orgId}/invites`, {})).invite;
    await callAsPerson(app, 'POST', `/orgs/invites/${code}/join`, {});
    const roomId: string = (await editor.call('POST', '/rooms', { name: 'Payouts', orgId })).id;
    // `openingTime` needs this space to switch away to.
    await editor.call('POST', `/rooms/${roomId}/spaces`, { name: 'empty' });
    const { machine, agentId } = await addPlayedAgent(editor, roomId);
    const stored = storeMessages(app, turns(roomId, agentId, editor.id));

    await page.evaluate(`localStorage.setItem('plove:selectedWorkspace', '${orgId}')`);
    await showSessions(page);
    await page.locator('main').getByRole('link', { name: 'Payouts' }).click();
    await page.getByText(`Result ${TURNS - 1}.`).waitFor();
    // Loads the history back to the first result. The position alternates between 0 and 1, since
    // setting the same value again would cause no scroll event.
    await inPage(page, `while (!post('result0')) { view().scrollTop = view().scrollTop ? 0 : 1; await frame(); }`);

    const openings: number[] = [];
    const tasks: number[] = [];
    for (let round = 0; round < ROUNDS; round++) openings.push(await openingTime(page));
    // Starts at the end of the space, where the last opening left it, and each round goes on
    // upwards from the one before, by up to 18,000 pixels.
    for (let round = 0; round < ROUNDS; round++) tasks.push(await longestTask(page, SCROLL));

    // Back to the end, where the post with the link is drawn and the first result isn't.
    await openingTime(page);
    // The whole post has to lie within the visible part. One that isn't drawn after a second
    // counts as not reached.
    const isReached = await inPage<boolean>(
      page,
      `document.querySelector('[title="Jump to the handed-off reply"]').click();
      await new Promise((done) => setTimeout(done, 1000));
      const [box, seen] = [post('result0')?.getBoundingClientRect(), view().getBoundingClientRect()];
      return Boolean(box) && box.top >= seen.top && box.bottom <= seen.bottom;`,
    );

    await openingTime(page);
    const inRoom = await editor.socket({ roomId });
    inRoom.emit('plove-message', agentId, 'Go on', { space: { origin: 'space' } });
    // Listening right after the emit is early enough: nothing is awaited in between, so the prompt
    // can't arrive before.
    const { runId } = await new Promise<RunPromptPayload>((asked) => machine.once('worker:run-prompt', asked));
    // Waits until the page shows the run, so that what its start renders isn't counted as the
    // step's.
    await page.getByTitle('Watch Bolt work').waitFor();
    // The editor's socket tells when the step's message is out.
    const byStep = await renderedBy(page, '[data-post-key]', () => {
      const event = { kind: 'tool_start', callId: '1', name: 'Bash', detail: 'ls' };
      machine.emit('worker:agent-event', { roomId, agentId, runId, event });
      return new Promise((shown) => inRoom.once('chat-message', shown));
    });
    // The editor types and the owner's page has to show it, without rendering one post again.
    const byTyping = await renderedBy(page, '[data-post-key]', () => {
      inRoom.emit('space-typing', true);
      return page.getByText('Editor is typing…').waitFor();
    });

    // Zero means that a round had no task long enough to be reported, so the figure then says
    // "under" the limit.
    const longest = Math.min(...tasks);
    return [
      figure(`opening a space of ${2 * TURNS} posts among ${4 * TURNS} messages`, Math.min(...openings), OPEN_MS),
      {
        ...figure('longest task while scrolling it', longest, TASK_MS),
        ...(longest === 0 && { value: `under ${TASK_MS} ms` }),
      },
      { name: 'a jump reaches a post that isn’t drawn', value: isReached ? 'yes' : 'no', ok: isReached },
      figure(`the fold after one more tool step, with ${TURNS} diffs`, foldTime(stored), FOLD_MS),
      figure('posts that the step renders', byStep, 0, ''),
      figure('posts that somebody’s typing renders', byTyping, 0, ''),
      figure(
        `the inbox of a team of ${TEAM} with ${DIRECT_MESSAGES} messages`,
        await inboxTime(app, editor, orgId),
        INBOX_MS,
      ),
    ];
  } finally {
    editor?.close();
    await app.close();
  }
}
