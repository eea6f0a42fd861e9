import type { SwarmPost } from '../../common/swarms';
import type { Database } from '../core/database';
import { insertRow } from '../core/insert-row';

export const lastPostNumber = (db: Database, swarmId: string): number =>
  db.prepare<[string], number>('SELECT max(number) FROM swarm_posts WHERE swarm_id = ?').pluck().get(swarmId) ?? 0;

export const postNumber = (postId: string) => Number(postId.slice(1));

/** Times rise strictly, so that they give the order. */
export function insertPost(db: Database, swarmId: string, content: Omit<SwarmPost, 'id' | 'createdAt'>): SwarmPost {
  const [last] = postsOf(db, swarmId, { limit: 1 });
  const number = last ? postNumber(last.id) + 1 : 1;
  const post = { id: `p${number}`, ...content, createdAt: Math.max(Date.now(), (last?.createdAt ?? 0) + 1) };
  const { channel, authorRole: author_role } = post;
  insertRow(db, 'swarm_posts', { swarm_id: swarmId, number, channel, author_role, body: JSON.stringify(post) });
  return post;
}

interface PostFilter {
  channel?: string | null;
  authorRole?: SwarmPost['authorRole'] | null;
  /** Numbers, themselves left out. */
  after?: number;
  before?: number;
  limit?: number;
}

const ANY_POST = { channel: null, authorRole: null, after: 0, before: Number.MAX_SAFE_INTEGER, limit: -1 };

/** Newest first. */
export const postsOf = (db: Database, swarmId: string, filter: PostFilter = {}): SwarmPost[] =>
  db
    .prepare<[object], string>(
      `SELECT body FROM swarm_posts WHERE swarm_id = @swarmId AND number > @after AND number < @before
         AND channel = ifnull(@channel, channel) AND author_role = ifnull(@authorRole, author_role)
       ORDER BY number DESC LIMIT @limit`,
    )
    .pluck()
    .all({ ...ANY_POST, ...filter, swarmId })
    .map((body) => JSON.parse(body));

/** Every post, oldest first, as the items of a JSON list. It can be megabytes, so it never becomes a string here. */
export const postsJson = (db: Database, swarmId: string): Buffer =>
  db
    .prepare<[string], Buffer>(
      `SELECT CAST(ifnull(group_concat(body), '') AS BLOB)
       FROM (SELECT body FROM swarm_posts WHERE swarm_id = ? ORDER BY number)`,
    )
    .pluck()
    .get(swarmId)!;
