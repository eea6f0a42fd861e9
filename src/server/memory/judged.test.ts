import { afterAll, expect, test } from 'vitest';
import { memoryTeam } from '../testing/memory';
import { startTestServer } from '../testing/server';

const server = await startTestServer();
afterAll(() => server.close());

/** Title, text, and the questions that it answers. */
const MEMORIES = [
  [
    'Payout retries',
    'Payouts go through `retryWithBackoff`, never more than three times.',
    'fix the failing payout retries',
    'retry backoff',
  ],
  ['Money', 'Amounts are stored as integer cents, since floats lose pennies.', 'Can I keep an amount as a float?'],
  ['Database', 'We chose SQLite over Postgres for a single-file backup.', 'Why did we pick SQLite?'],
  ['Migrations', 'A migration is only ever appended; released ones are not edited.', 'May I edit an old migration?'],
  ['Flaky checkout test', 'It fails when the clock passes midnight in UTC.', 'checkout tests failing at night'],
  ['Releases', 'We release on Tuesdays after the smoke tests.', 'Which day do releases go out?'],
  ['Sessions', 'Authentication cookies expire after fourteen days.', 'how long does auth last'],
  ['Images', 'Uploads are resized to 2048 pixels by `shrinkUpload`.', 'Where do we shrink uploaded pictures?'],
  ['Search box', 'Typing is debounced by 250 ms.', 'What is the debounce while typing?'],
  ['Webhooks', 'Incoming webhooks are verified with an HMAC signature.', 'verify a webhook'],
  [
    'Rate limits',
    'The public API allows 600 requests a minute for each client.',
    'How many API requests may a client make?',
  ],
  [
    'Emails',
    'Receipts are mailed from a queue so that a slow provider blocks nothing.',
    'mailing receipts blocks the request',
  ],
  [
    'Chat merging',
    '`mergeChatMessage` keeps the thinking text of the older copy.',
    'merge chat message loses thinking',
    'mergeChatMessage',
  ],
  ['Feature flags', 'Flags live in `flags.yaml` and are removed within a quarter.', 'add a flag for the new feature'],
  ['Time zones', 'Dates are saved in UTC and formatted in the browser.', 'The date is formatted in the wrong zone'],
  ['Logging', 'Card numbers never appear in logs.', 'log the card number for debugging'],
  ['Staging', 'Staging listens on port 8443 behind the bastion.', 'what runs on 8443'],
  ['請求書', '請求書は毎月末に自動で発行されます。', '請求書はいつ発行されますか'],
  ['Refunds', 'A refund above 500 euros needs a second approver.', 'Who approves large refunds?'],
  ['Cache', 'Prices are cached for five minutes; `PRICE_CACHE_TTL` changes that.', 'price cache ttl'],
  ['Dark theme', 'Colours come from tokens, never from literals.', 'hard-coded colour in the dark mode'],
  ['On call', 'The pager rotates weekly on Mondays.', 'pager rotation'],
  ['Exports', 'CSV exports are streamed to keep memory flat.', 'exporting a csv runs out of memory'],
  ...[
    'Pull requests: One review is enough for small changes.',
    'Commits: Each holds one change with its reason.',
    'Linting: Biome formats and checks everything.',
    'Node: The oldest supported version is 20.',
    'Fonts: They are bundled, not loaded from a CDN.',
    'Icons: All come from one package.',
    'Translations: German and French are maintained by an agency.',
    'Backups: They are restored once a month as a drill.',
    'Pagination: Lists use cursors, not offsets.',
    'Errors: People see a sentence, never a stack trace.',
    'Mobile: The app supports the last two iOS versions.',
    'Analytics: Events are opt-in.',
    'Dependencies: Versions are pinned exactly.',
    'Onboarding: New people pair for their first week.',
    'Docker: The image is built without root.',
    'Taxes: VAT is worked out by the buyer’s country.',
    'Accessibility: Every dialog traps the focus.',
  ].map((line) => line.split(': ')),
] as [string, string, ...string[]][];

const WITHOUT_ANSWER = [
  'How do I bake sourdough bread?',
  'Who won the football final?',
  'kubernetes helm chart',
  'the capital of Peru',
  '明日の天気',
];

test('questions in other words find their memory among the first three, and foreign ones find nothing', async () => {
  const { write, room } = await memoryTeam(server);
  for (const [title, content] of MEMORIES) await write(title, { content });
  const run = await (await room()).ask('Hello');
  const found = async (query: string): Promise<string[]> =>
    (await run.call('plove_search_memory', { query })).match(/(?<=mem_\w+\] ).*/g) ?? [];

  const missed: string[] = [];
  for (const [title, , ...questions] of MEMORIES) {
    for (const question of questions) {
      const best = (await found(question)).slice(0, 3);
      if (!best.some((text) => text.startsWith(title))) missed.push(question);
    }
  }
  for (const question of WITHOUT_ANSWER) if ((await found(question)).length > 0) missed.push(question);
  expect(missed).toEqual([]);
});
