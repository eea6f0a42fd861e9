import type { Issue } from '../../common/issues';
import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import { hashCode } from '../core/secrets';
import { type ListEntry, TaggedList } from '../core/tagged-list';
import { LISTED } from './issue';

/** Changes whenever the issue does. */
const STAMP = "i.rowid || ' ' || i.updated_at";

/** Each workspace's last list: its issues by their stamps, and the names of people and machines in it. */
export const lastLists = perServer(() => new Map<string, { names: string; issues: Map<string, ListEntry> }>());

/** While an agent works, one issue of thousands changes between two polls, and only that one is read again. */
function listed(ctx: ServerContext, orgId: string, names: string): ListEntry[] {
  const { db } = ctx;
  const last = lastLists(ctx).get(orgId);
  const known = last?.names === names ? last.issues : new Map<string, ListEntry>();
  const stamps = db
    .prepare<[string], string>(
      `SELECT ${STAMP} FROM issues i WHERE i.org_id = ? ORDER BY i.created_at DESC, i.rowid DESC`,
    )
    .pluck()
    .all(orgId);
  const missing = stamps.filter((stamp) => !known.has(stamp)).map((stamp) => Number.parseInt(stamp, 10));
  const read = db
    .prepare<[string], [string, string, string]>(
      `SELECT ${STAMP}, i.id, ${LISTED} WHERE i.rowid IN (SELECT value FROM json_each(?))`,
    )
    .raw()
    .all(JSON.stringify(missing));
  for (const [stamp, id, json] of read) {
    known.set(stamp, { id, version: hashCode(json), json: Buffer.from(json) });
  }
  const issues = new Map(stamps.map((stamp) => [stamp, known.get(stamp)!]));
  lastLists(ctx).set(orgId, { names, issues });
  return [...issues.values()];
}

/** The tag is read from an index alone, so a poll that finds nothing new touches no issue. */
export function issueList(ctx: ServerContext, orgId: string): TaggedList<Issue[]> {
  const [people, machines, ...changes] = ctx.db
    .prepare<[object], unknown[]>(
      `SELECT (SELECT group_concat(name) FROM people WHERE id IN (SELECT creator_id FROM issues WHERE org_id = @orgId)),
         (SELECT group_concat(ifnull(name, hostname)) FROM machines
          WHERE id IN (SELECT machine_id FROM issues WHERE org_id = @orgId)),
         count(*), sum(updated_at % 1000000000), max(updated_at)
       FROM issues WHERE org_id = @orgId`,
    )
    .raw()
    .get({ orgId })!;
  const names = JSON.stringify([people, machines]);
  return new TaggedList(hashCode(JSON.stringify([orgId, names, changes])), () => listed(ctx, orgId, names));
}
