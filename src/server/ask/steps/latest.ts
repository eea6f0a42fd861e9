/** What means the same as a question, whatever its words, among the newest texts that the asker may read. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { AUTO_SOURCES } from '../../../common/memory';
import { readAside } from '../../core/read-aside';
import { issueById } from '../../issues/issue';
import { memoryById, SEARCHED } from '../../memory/memory';
import { readableTags } from '../../memory/reader';
import { IN_TAGS } from '../../memory/tags';
import { capturedOf, textOf } from '../capture/captured';
import { boundsOf, evenWeights, type Found, type Search } from '../found';
import { type Meaning, type Meanings, nearness } from '../meaning';
import { foundIssue } from './issues';
import { foundMemory } from './memories';
import { foundMessages } from './sessions';

const NEWEST = { messages: 400, memories: 300, issues: 200 };
/** How far back they are looked for where a server has many others. */
const MAX_BACK = 100_000;
/** How many of them are weighed. */
const MAX_NEAR = 12;
const SLICE_MS = 5;

/** By their ids, and when they were last changed. They only say which texts are read again. */
const known = new Map<string, Meaning[]>();
/** Some 3 KB each. One question may need 900 of them. */
const MAX_KNOWN = 6000;

/** The longest unused go first. */
function remember(key: string, meanings: Meaning[]): void {
  known.delete(key);
  known.set(key, meanings);
  const [oldest] = known.keys();
  if (known.size > MAX_KNOWN) known.delete(oldest!);
}

export async function latestStep(search: Search, { meaningsOf }: Meanings, meant: Meaning[]): Promise<Found[]> {
  const { ctx, reach, intent, signal } = search;
  const { db } = ctx;
  const { orgId } = reach;
  const { span = { from: -Infinity, to: Infinity }, personIds } = boundsOf(search);
  const messages = readAside<{ id: string }>(
    db,
    // From the end on, so that it seldom reads more than it takes.
    `SELECT message_id AS id FROM captured_messages
     WHERE seq > (SELECT max(seq) FROM captured_messages) - ${MAX_BACK} AND only_asks = 0 AND ts >= @from AND ts < @to
       AND +room_id IN (SELECT value FROM json_each(@rooms)) ORDER BY seq DESC LIMIT @limit`,
    { rooms: JSON.stringify(reach.chatRooms), ...span, limit: NEWEST.messages },
  );
  const memories = readAside<{ id: string; changed: number }>(
    db,
    `SELECT m.id, m.updated_at AS changed FROM ${SEARCHED} WHERE m.org_id = @orgId AND m.status = 'active' AND m.tag ${IN_TAGS}
       AND m.created_at >= @from AND m.created_at < @to AND m.source NOT IN (SELECT value FROM json_each(@learned))
     ORDER BY m.seq DESC LIMIT @limit`,
    {
      orgId,
      tags: JSON.stringify(readableTags(db, reach)),
      learned: JSON.stringify(AUTO_SOURCES),
      ...span,
      limit: NEWEST.memories,
    },
  );
  const issues = reach.isOnlyRoom
    ? []
    : readAside<{ id: string; changed: number }>(
        db,
        'SELECT id, updated_at AS changed FROM issues WHERE org_id = @orgId ORDER BY created_at DESC LIMIT @limit',
        { orgId, limit: NEWEST.issues },
      );
  const [newest, written, filed] = await Promise.all([messages, memories, issues]);
  const texts = [
    ...newest.map(({ id }) => ({ id, key: id, kind: 'message' as const })),
    ...written.map(({ id, changed }) => ({ id, key: `${id} ${changed}`, kind: 'memory' as const })),
    ...filed.map(({ id, changed }) => ({ id, key: `${id} ${changed}`, kind: 'issue' as const })),
  ];

  function read({ id, kind }: (typeof texts)[number]): Meaning[] {
    if (kind === 'message') {
      const row = capturedOf(db, id);
      return row ? meaningsOf('', textOf(db, row)) : [];
    }
    if (kind === 'memory') {
      const row = memoryById(db, id);
      return row ? meaningsOf(row.title, row.content) : [];
    }
    const issue = issueById(db, id);
    return issue ? meaningsOf(issue.title, `${issue.description}\n${issue.writeup_md ?? ''}`) : [];
  }
  const near: ((typeof texts)[number] & { by: number })[] = [];
  let until = performance.now() + SLICE_MS;
  for (const text of texts) {
    if (performance.now() > until) {
      await nextTurn(null, { signal });
      until = performance.now() + SLICE_MS;
    }
    const its = known.get(text.key) ?? read(text);
    remember(text.key, its);
    near.push({ ...text, by: Math.max(...meant.map((each) => nearness(each, its))) });
  }
  const best = near.sort((a, b) => b.by - a.by).slice(0, MAX_NEAR);
  const idsOf = (wanted: string) => best.filter(({ kind }) => kind === wanted).map(({ id }) => id);
  const weights = evenWeights(intent.words);
  const found = [
    ...foundMessages(
      search,
      idsOf('message').flatMap((id) => capturedOf(db, id) ?? []),
      weights,
    ),
    ...idsOf('memory').flatMap((id) => {
      const row = memoryById(db, id);
      return row?.status === 'active' ? foundMemory(search, row) : [];
    }),
    ...idsOf('issue').flatMap((id) => foundIssue(search, id, 0, weights) ?? []),
  ];
  return personIds
    ? found.filter(({ passages }) => passages.some(({ personId }) => personId && personIds.includes(personId)))
    : found;
}
