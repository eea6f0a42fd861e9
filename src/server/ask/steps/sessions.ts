import { notificationPreview } from '../../../common/notification-preview';
import { messageHref } from '../../../common/room-link';
import type { Database } from '../../core/database';
import { readAside } from '../../core/read-aside';
import { optionsOf } from '../../memory/settings';
import { roomById } from '../../rooms/room';
import { speaksOfUndone } from '../../runs/undone';
import { type SearchHit, searchAside } from '../../search/search';
import { type CapturedRow, capturedAt, messageAfter, messageBefore, messageIndex, textOf } from '../capture/captured';
import {
  askIndex,
  boundsOf,
  evenWeights,
  type Found,
  hasWords,
  IN_ROOMS,
  NO_WORDS,
  type Search,
  type StepResult,
  similarityOf,
  skipped,
  subjectWords,
  subtitleOf,
  type Weights,
} from '../found';
import { STATES } from '../states';

type Hit = CapturedRow & Pick<SearchHit, 'similarity'> & { text: string };

/** How many messages may stand in one source. */
const TOGETHER = 3;
const MAX_DEED = 100;
const OF_PEOPLE = 'AND m.run_id IS NULL AND m.person_id IN (SELECT value FROM json_each(@personIds))';

/** What an agent hands on to another stands there without a run, but nobody wrote it. */
const isByAgent = ({ run_id, person_id }: CapturedRow) => run_id !== null || person_id === null;

/** Each hit, the best first, with those of its neighbours that are hits too. */
function inGroups(db: Database, hits: Hit[], limit: number): Hit[][] {
  const left = new Map(hits.map((hit) => [hit.seq, hit]));
  const groups: Hit[][] = [];
  for (const best of left.values()) {
    if (groups.length === limit) break;
    const group = [best];
    left.delete(best.seq);
    for (const row of [messageAfter(db, best), messageBefore(db, best)]) {
      const beside = left.get(row?.seq ?? 0);
      if (beside && left.delete(beside.seq)) group.push(beside);
    }
    groups.push(group);
  }
  return groups;
}

function foundOf(asking: Search, group: Hit[], weights: Weights): Found {
  const { db } = asking.ctx;
  // A message may be a hit for its neighbour's words alone, which says nothing of its author.
  const held = new Map(group.map((hit) => [hit, similarityOf(weights, hit.text)]));
  const byHeld = group.toSorted((a, b) => held.get(b)! - held.get(a)!);
  const main = byHeld[0]!;
  // Whoever only asked about a thing hasn't worked on it.
  const done = byHeld.find((hit) => held.get(hit)! > 0 && !hit.only_asks);
  const inOrder = group.toSorted((a, b) => a.ts - b.ts);
  const undone = new Set(
    group.filter((hit) => speaksOfUndone(db, { id: hit.message_id, roomId: hit.room_id, runId: hit.run_id })),
  );
  const room = roomById(db, main.room_id)!;
  return {
    kind: 'room',
    id: group[0]!.message_id,
    title: room.name,
    subtitle: subtitleOf(
      asking,
      [...new Set(inOrder.map((hit) => hit.author_name))].join(', '),
      main.ts,
      undone.has(main) && STATES.undone,
    ),
    href: messageHref(room.id, main.message_id),
    at: main.ts,
    score: Math.max(...group.map((hit) => hit.similarity)),
    passages: inOrder.map((hit) => ({
      text: hit.text,
      who: hit.author_name,
      messageId: hit.message_id,
      personId: hit.run_id ? null : hit.person_id,
      at: hit.ts,
      onlyAsks: hit.only_asks === 1,
      isRequest: !hit.run_id && !/^(?:space|thread):/.test(hit.conversation),
      isUndone: undone.has(hit),
    })),
    weights,
    isAsked: subjectWords(asking.intent).length === 0 && !asking.intent.pinned,
    isByAgent: isByAgent(main),
    places: [`room:${room.id}`],
    deed: done && {
      personId: done.person_id,
      did: done.run_id ? `had ${done.author_name} report` : 'wrote',
      what: notificationPreview(done.text, MAX_DEED),
    },
  };
}

const MAX_SAID = 6;

/** What people wrote in a time, or one of them, whatever it was about. */
export async function saidStep(asking: Search, limit = MAX_SAID): Promise<StepResult> {
  const { db } = asking.ctx;
  const { span = { from: -Infinity, to: Infinity }, personIds } = boundsOf(asking);
  const rows = await readAside<CapturedRow>(
    db,
    `SELECT * FROM captured_messages m INDEXED BY posts_by_time
       WHERE +m.room_id ${IN_ROOMS} AND m.run_id IS NULL AND m.person_id IS NOT NULL AND m.only_asks = 0
         AND m.ts >= @from AND m.ts < @to AND (m.conversation GLOB 'space:*' OR m.conversation GLOB 'thread:*')
         ${personIds ? OF_PEOPLE : ''} ORDER BY m.ts DESC LIMIT @limit`,
    { rooms: JSON.stringify(asking.reach.chatRooms), personIds: JSON.stringify(personIds), ...span, limit },
  );
  const found = rows
    .filter(({ seq }) => capturedAt(db, seq))
    .map((row): Found => {
      const hit = { ...row, similarity: 1, text: textOf(db, row) };
      return { ...foundOf(asking, [hit], evenWeights([])), isAsked: true };
    });
  return { found };
}

/** Messages that were found by other means than their words. */
export const foundMessages = (asking: Search, rows: CapturedRow[], weights: Weights): Found[] => {
  const { db } = asking.ctx;
  const hits = rows.map((row): Hit => ({ ...row, similarity: 0, text: textOf(db, row) }));
  return inGroups(db, hits, hits.length).map((group) => foundOf(asking, group, weights));
};

export async function sessionStep(asking: Search): Promise<StepResult> {
  const {
    ctx: { db },
    reach,
    intent,
    judgedPostId,
  } = asking;
  const { chatRooms, withheldRooms, options } = reach;
  if (!options.includeRooms && chatRooms.length === 0) return skipped('Sessions and chats are switched off');
  if (intent.asksSaid) return saidStep(asking);
  if (!hasWords(intent)) return skipped(NO_WORDS);
  const { question, threshold } = await askIndex(messageIndex(db, reach.orgId), asking);
  const { span, personIds } = boundsOf(asking);
  // What is kept out is only counted, in the same pass.
  const isWithheld = 'm.room_id IN (SELECT value FROM json_each(@withheld))';
  const matching = await searchAside(question, {
    rows: 'captured_messages m',
    threshold,
    ...(withheldRooms.length > 0 && { limitBy: isWithheld }),
    where: `${withheldRooms.length > 0 ? `${isWithheld} OR ` : ''}m.room_id ${IN_ROOMS} ${span ? 'AND m.ts >= @from AND m.ts < @to' : ''} ${personIds ? OF_PEOPLE : ''} ${judgedPostId ? 'AND m.only_asks = 0 AND m.message_id <> @judgedPostId' : ''}`,
    params: {
      rooms: JSON.stringify(chatRooms),
      withheld: JSON.stringify(withheldRooms),
      judgedPostId,
      personIds: JSON.stringify(personIds),
      ...span,
    },
    limit: TOGETHER * options.maxSources,
    rerank: optionsOf(db, reach.orgId).rerank,
  });
  let withheld = 0;
  const hits = matching.flatMap(({ rowid, similarity }): Hit[] => {
    const row = capturedAt(db, rowid);
    // Its room may have been deleted meanwhile.
    if (!row) return [];
    if (withheldRooms.includes(row.room_id)) {
      withheld++;
      return [];
    }
    const hit = { ...row, similarity, text: textOf(db, row) };
    // Unasked, only its own words count: its neighbour may be the very question, or one that nobody answered.
    if (judgedPostId) hit.similarity = similarityOf(question, `${row.author_name}\n${hit.text}`);
    return hit.similarity >= threshold ? [hit] : [];
  });
  const found = inGroups(db, hits, options.maxSources).map((group) => foundOf(asking, group, question));
  return { found, withheld: Math.min(options.maxSources, withheld) };
}
