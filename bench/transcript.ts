/*
 * Measures a transcript with a long day of messages: the time to open it, the frames lost while
 * scrolling, and the longest task and redrawn rows while a reply streams in. `run` opens it in a
 * new page each round and keeps the last page for the rest. `openingTime` leaves the messages in
 * `window.day`, and `write` adds its reply to them, so it has to come after the opening and the
 * scrolling. Opening and scrolling count their best round, while the writing is measured once.
 */
import type { Page } from 'playwright-core';
import type { ChatMessage } from '../src/common/chat';
import { buildPage } from '../test/built-page';
import { show, TRANSCRIPT_PAGE, VIEW } from '../test/transcript-page';

const MESSAGES = 4000;
const OPEN_MS = 300;
const TASK_MS = 50;
const SCROLLED_FRAMES = 240;
const WRITING_MS = 3000;
/** Other programs can only add to what we cost, so the best round counts. */
const ROUNDS = 5;

const SENTENCE =
  'Each attempt carries the same `key`, so the bank settles a payout **once**, whatever the network does. ';

/** A long working day of one agent: every fourth message is a tool call. */
function workingDay(): ChatMessage[] {
  return Array.from({ length: MESSAGES }, (_, n) => {
    const message = { id: `m${n}`, roomId: 'r', ts: 1e12 + n * 1000, agentId: 'a', status: 'done' } as const;
    // Of each eight messages one is the user's, two are tool calls and five are replies: 500, 1000
    // and 2500 of the 4000. The check for the user comes first, but 0 and 8 are never 1 modulo 4,
    // so no tool call is lost to it.
    if (n % 8 === 0) return { ...message, role: 'user', senderName: 'Owner', content: `Please take step ${n}.` };
    if (n % 4 === 1)
      return { ...message, role: 'tool', toolName: 'Bash', content: `$ npm test -- ${n}\n\n${'ok\n'.repeat(40)}` };
    const code = `\n\n\`\`\`ts\nexport const step = ${n};\n\`\`\`\n\n- one\n- two`;
    // Replies have one to five sentences, and those whose number divides by 3 end in code and a
    // list: number 3 gets four sentences with code, number 4 five without.
    return { ...message, role: 'assistant', content: SENTENCE.repeat(1 + (n % 5)) + (n % 3 ? '' : code) };
  });
}

/**
 * The timer is set within the frame's callback and so runs after it, when the browser has had its
 * chance to paint.
 */
const painted = 'await new Promise((done) => requestAnimationFrame(() => setTimeout(done)));';

async function openingTime(page: Page): Promise<number> {
  // Put into the page beforehand, so that sending and parsing the day is not part of the opening
  // time.
  await page.evaluate(`window.day = ${JSON.stringify(workingDay())}`);
  return (await page.evaluate(`(async () => {
    const start = performance.now();
    window.transcript.show({ messages: window.day, filterAgentId: 'a' });
    ${painted}
    return performance.now() - start;
  })()`)) as number;
}

/** Scrolls up by 5 screens a second, and counts the frames that came too late. */
const scroll = (page: Page) =>
  page.evaluate(`(async () => {
    const view = ${VIEW};
    let dropped = 0;
    let last = await new Promise(requestAnimationFrame);
    for (let frame = 0; frame < ${SCROLLED_FRAMES}; frame++) {
      view.scrollTop -= 75;
      const now = await new Promise(requestAnimationFrame);
      dropped += Math.max(0, Math.round((now - last) / (1000 / 60)) - 1);
      last = now;
    }
    return dropped;
  })()`) as Promise<number>;

/** 1,000 pieces of text a second into one reply, at the end of the day. */
async function write(page: Page) {
  const reply = {
    id: 'live',
    roomId: 'r',
    ts: 2e12,
    agentId: 'a',
    role: 'assistant',
    content: '',
    status: 'streaming',
  };
  // The browser cuts the huge position down to the end of the transcript, where the reply appears.
  await page.evaluate(`(${VIEW}.scrollTop = 1e9, window.day.push(${JSON.stringify(reply)}))`);
  await show(page, { agentStatus: 'running' });
  // `told` counts the pieces sent, one for each millisecond gone by. After a stall of 30 ms the
  // inner loop sends 30 at once, so the total is 3000 however slow the page is. Each 40th piece
  // ends a paragraph. A changed text node has no `closest`, so its parent is asked for the row; a
  // change outside the rows adds null to the set and counts like another row.
  return page.evaluate(`(async () => {
    window.transcript.show({ messages: [...window.day] });
    await new Promise((done) => setTimeout(done, 500));
    const rows = new Set();
    new MutationObserver((changes) => {
      for (const { target } of changes) rows.add((target.closest ? target : target.parentElement)?.closest('[data-row]'));
    }).observe(document.querySelector('[data-row]').parentElement, { subtree: true, childList: true, characterData: true });
    let longest = 0;
    new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) longest = Math.max(longest, duration);
    }).observe({ type: 'longtask' });
    const start = performance.now();
    for (let told = 0; told < ${WRITING_MS}; ) {
      const due = Math.min(${WRITING_MS}, performance.now() - start);
      for (; told < due; told++) {
        window.transcript.applyChatDelta('live', told % 40 ? 'word ' : 'word.\\n\\n', 'streaming', true);
      }
      await new Promise((done) => setTimeout(done, 1));
    }
    await new Promise((done) => setTimeout(done, 200));
    return { longest, rows: rows.size };
  })()`) as Promise<{ longest: number; rows: number }>;
}

export async function run() {
  const built = await buildPage(TRANSCRIPT_PAGE);
  try {
    const opening: number[] = [];
    // Opened only so that the first round has a page to close.
    let page = await built.open();
    for (let round = 0; round < ROUNDS; round++) {
      await page.close();
      page = await built.open({ viewport: { width: 1100, height: 880 } });
      opening.push(await openingTime(page));
    }
    await page.waitForTimeout(500);
    const drops: number[] = [];
    for (let round = 0; round < ROUNDS; round++) drops.push(await scroll(page));
    const dropped = Math.min(...drops);
    const { longest, rows } = await write(page);
    const opened = Math.min(...opening);
    return [
      {
        name: `opening a transcript of ${MESSAGES} messages with ${MESSAGES / 4} tool calls`,
        value: `${opened.toFixed(0)} ms`,
        limit: `${OPEN_MS} ms`,
        ok: opened <= OPEN_MS,
      },
      {
        name: `frames dropped while scrolling fast through ${SCROLLED_FRAMES}`,
        value: String(dropped),
        limit: '0',
        ok: dropped === 0,
      },
      {
        name: 'longest task with 1000 pieces of text a second',
        value: longest ? `${longest.toFixed(0)} ms` : `under ${TASK_MS} ms`,
        limit: `${TASK_MS} ms`,
        ok: longest <= TASK_MS,
      },
      { name: 'rows that they redraw', value: String(rows), limit: '1', ok: rows === 1 },
    ];
  } finally {
    await built.close();
  }
}
