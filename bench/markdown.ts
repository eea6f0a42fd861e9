/*
 * Drives the content page in a browser and times how it shows long, growing and extreme markdown.
 * Texts are built here, embedded as JSON in scripts that run inside the page, and passed to its
 * window.content; the scripts send back durations, which become rows of name, value, limit and ok.
 * The measurements run one after another because they share the page and the text shown in it, and
 * a task of one would count against the next. Only the extreme messages get a page opened afresh.
 */
import type { Page } from 'playwright-core';
import { buildPage } from '../test/built-page';
import { longestTask, painted } from './support/long-tasks';

const FRAME_MS = 1000 / 60;
const TASK_MS = 50;
const WRITING_MS = 2000;
const PARAGRAPH =
  'Each attempt carries the same `key`, so the bank settles a payout **once**.\n\n- one [page](https://example.com)\n- two\n\n';
const CODE = 'export function add(a: number, b: string) { return a + b.length; } // one of many\n';

/**
 * Rounds up to whole paragraphs, so the reply is never shorter than asked: the paragraph has 118
 * characters, so 5,000 become 43 paragraphs or 5,074 characters.
 */
const reply = (bytes: number) => PARAGRAPH.repeat(Math.ceil(bytes / PARAGRAPH.length));

/** What one more word costs in a reply of this length, its layout included. */
async function wordCost(page: Page, text: string): Promise<number> {
  // The full text is shown before the clock is first read, so only the step from one text to the
  // next is timed. Reading offsetHeight forces the layout to happen inside the timed span; without
  // it the browser would put that work off until after the second reading. Rounds 0, 9, 18 and so
  // on end a paragraph, so both kinds of growth occur.
  const times = (await page.evaluate(`(async () => {
    let text = ${JSON.stringify(text)};
    window.content.showText(text);
    const times = [];
    for (let round = 0; round < 60; round++) {
      ${painted}
      text += round % 9 ? 'word ' : 'word.\\n\\n';
      const start = performance.now();
      window.content.showText(text);
      document.body.offsetHeight;
      times.push(performance.now() - start);
    }
    return times;
  })()`)) as number[];
  // The comparator is needed because a plain sort compares numbers as text. Of 60 times this takes
  // index 30, the upper of the two in the middle.
  return times.sort((a, b) => a - b)[times.length / 2]!;
}

/** 1,000 words a second into a reply of 100 KB; answers how often it was drawn in a frame. */
async function write(page: Page) {
  // One word is due per millisecond, so told counts words and milliseconds alike. After a timer
  // that fires 16 ms late the inner loop catches up with 16 calls in one go, each with the whole
  // text so far. The observer's callback runs once for all changes made in one synchronous
  // stretch, so draws counts batches of changes and not single nodes.
  const longest = await longestTask(
    page,
    `let text = ${JSON.stringify(reply(100_000))};
    window.frames = window.draws = 0;
    const count = () => { window.frames += 1; requestAnimationFrame(count); };
    requestAnimationFrame(count);
    new MutationObserver(() => { window.draws += 1; }).observe(document.getElementById('root'), {
      subtree: true, childList: true, characterData: true });
    const start = performance.now();
    for (let told = 0; told < ${WRITING_MS}; ) {
      const due = Math.min(${WRITING_MS}, performance.now() - start);
      for (; told < due; told++) window.content.showText(text += told % 40 ? 'word ' : 'word.\\n\\n');
      await new Promise((done) => setTimeout(done, 1));
    }`,
  );
  const perFrame = (await page.evaluate('window.draws / window.frames')) as number;
  return { longest, perFrame };
}

const TABLE_ROWS = 5000;
const ROUNDS = 3;
/**
 * Rows 0, 7, 14 and so on get a note of four sentences and the others one word, so row heights
 * differ down the table.
 */
const routes = () => {
  const row = (n: number) =>
    `| ${n} | \`GET /customers/{id}/orders/${n}\` | [handler ${n}](https://example.com/${n}) | ${n % 7 ? 'Short' : 'What it does, and **why** it is there. '.repeat(4)} |\n`;
  return `All routes:\n\n| # | Route | Handler | Note |\n|--:|---|---|---|\n${Array.from({ length: TABLE_ROWS }, (_, n) => row(n)).join('')}`;
};

/** A reply that is one long table: it is written, it is there when its room opens, and somebody scrolls through it. */
async function longTable(page: Page) {
  await page.evaluate(`window.table = ${JSON.stringify(routes())}; null`);
  const boxes = "[document.documentElement, document.body, document.getElementById('root')]";
  // The order matters: the scrolling step shows nothing itself and moves through the table that
  // the step before it left. While the table is written it grows by 4,000 characters a time, and
  // the huge scrollTop is cut down by the browser to the lowest position, which keeps the end in
  // view. All three boxes are set, so the script needn't know which of them scrolls.
  const steps = {
    'is written': `for (let end = 0; end < window.table.length; end += 4000) {
      window.content.showText(window.table.slice(0, end));
      for (const box of ${boxes}) box.scrollTop = 1e9;
      ${painted}
    }`,
    'comes at once': `window.content.showText(''); ${painted} window.content.showText(window.table); ${painted}`,
    'is scrolled through': `for (let frame = 0; frame < 300; frame++) {
      for (const box of ${boxes}) box.scrollTop = frame * 150;
      ${painted}
    }`,
  };
  const rows = [];
  for (const [name, script] of Object.entries(steps)) {
    // Up to three rounds are kept. A round of 0 ends the loop early, since no later one could be
    // better.
    const rounds: number[] = [];
    // Other programs can only add to what we cost, so the best round counts.
    while (rounds.length < ROUNDS && rounds.at(-1) !== 0) rounds.push(await longestTask(page, script));
    rows.push(task(`longest task while a table of ${TABLE_ROWS} rows ${name}`, Math.min(...rounds)));
  }
  return rows;
}

/**
 * Counts an opening and a closing mark as two, so 4,900 marks make 2,450 bold words.
 */
const dense = (marks: number) => `${'**a** word '.repeat(marks / 2)}\n\n`;
/** Messages that are written to freeze the window of whoever opens their room. */
const HOSTILE: Record<string, string> = {
  'a table of 1,000 × 1,000': `${'|a'.repeat(1000)}\n${'|-'.repeat(1000)}\n${'|a\n'.repeat(1000)}`,
  'a row of a million cells': `| a | b |\n| - | - |\n${'| a '.repeat(1_000_000)}|\n${'| a | b |\n'.repeat(100)}`,
  'a table of 100,000 columns': `${'|a'.repeat(100_000)}\n${'|-'.repeat(100_000)}\n${'|a\n'.repeat(1000)}`,
  '20,000 tables of 31 rows': `|a|\n|-|\n${'|a\n'.repeat(31)}\n`.repeat(20_000),
  '2 MB of rows': `|a|b|\n|-|-|\n${'|a\n'.repeat(660_000)}`,
  '2 MB of rows full of marks': `|a|b|\n|-|-|\n${`|${'*a _b `c ['.repeat(20)}|\n`.repeat(10_000)}`,
  'a table in a quote in a list': `- > |a|b|\n  > |-|-|\n${'  > |a|b|\n'.repeat(100_000)}`,
  'tables of 10 × 450': `${'|a'.repeat(10)}\n${'|-'.repeat(10)}\n${`${'|a'.repeat(10)}\n`.repeat(450)}\n`.repeat(40),
  'a footnote in 380 paragraphs': `${'So[^n]\n\n'.repeat(380)}[^n]: ${dense(2000)}`,
  '40 paragraphs of 4,900 marks': dense(4900).repeat(40),
  '40 paragraphs of 2,500 marks': dense(2500).repeat(40),
  'links that never close': `${'[a word](aaaaaaaa'.repeat(2500)}\n\n${`${'[a word](aaaaaaaa'.repeat(900)}\n\n`.repeat(40)}`,
  'underlined lines': `${' a\n =\n'.repeat(400)}\n`.repeat(40),
  '2 MB of paragraphs': 'a\n\n'.repeat(660_000),
  '2 MB of lines': 'a\n'.repeat(1_000_000),
  '2 MB in one word': 'a_'.repeat(1_000_000),
  '2 MB of list marks': `${'- '.repeat(500_000)}${'`'.repeat(900_000)}a\``,
  '2 MB of empty lines of code': `\`\`\`\n${'\n'.repeat(1_900_000)}a`,
};

async function hostileMessages(page: Page) {
  const rows = [];
  for (const [name, text] of Object.entries(HOSTILE)) {
    // Clearing the page and handing over the text happen before the measured script starts. The
    // trailing null keeps the evaluation from sending up to megabytes of text back as its result.
    await page.evaluate(`window.content.showText(''); window.hostile = ${JSON.stringify(text)}; null`);
    // The 70 rounds after the call keep the measurement open, so work that the page puts off to
    // later frames counts too.
    const longest = await longestTask(
      page,
      `window.content.showText(window.hostile); for (let frame = 0; frame < 70; frame++) ${painted}`,
    );
    rows.push(task(`longest task for ${name}`, longest, 1000));
  }
  return rows;
}

/**
 * A longest task of 0 means that none was reported, hence the wording "under 50 ms" even where the
 * limit passed in is higher, as the 1,000 ms for extreme messages.
 */
const task = (name: string, longest: number, limit = TASK_MS) => ({
  name,
  value: longest ? `${longest.toFixed(0)} ms` : `under ${TASK_MS} ms`,
  limit: `${limit} ms`,
  ok: longest <= limit,
});

export async function run() {
  const built = await buildPage('test/pages/content');
  try {
    const page = await built.open();
    // The result is dropped: this run warms the page up, so that first-time costs don't land in
    // the figure for the short reply.
    await wordCost(page, reply(5000));
    const short = await wordCost(page, reply(5000));
    const long = await wordCost(page, reply(100_000));
    const { longest, perFrame } = await write(page);
    // repeat drops the fraction, so this gives 3,658 whole lines of 82 characters, just under
    // 300,000.
    await page.evaluate(`window.code = ${JSON.stringify(CODE.repeat(300_000 / CODE.length))}`);
    // The first coloured keyword only shows that colouring has begun; the further 500 ms let the
    // rest of it fall into the measurement.
    const colouring = await longestTask(
      page,
      `window.content.showFile('long.ts', window.code);
      while (!document.querySelector('.hljs-keyword')) await new Promise((done) => setTimeout(done, 20));
      await new Promise((done) => setTimeout(done, 500));`,
    );
    // The 5 KB row has no limit and serves as a comparison for the 100 KB one. The draws have a
    // little slack: 126 draws in 120 frames give 1.05 and pass, 127 don't.
    return [
      { name: 'a word more in a reply of 5 KB', value: `${short.toFixed(1)} ms` },
      {
        name: 'a word more in a reply of 100 KB',
        value: `${long.toFixed(1)} ms`,
        limit: `${FRAME_MS.toFixed(1)} ms`,
        ok: long <= FRAME_MS,
      },
      {
        name: 'draws per frame with 1000 words a second into it',
        value: perFrame.toFixed(2),
        limit: '1',
        ok: perFrame <= 1.05,
      },
      task('longest task meanwhile', longest),
      task('longest task while 300 KB of code come in and get their colours', colouring),
      ...(await longTable(page)),
      ...(await hostileMessages(await built.open())),
    ];
  } finally {
    await built.close();
  }
}
