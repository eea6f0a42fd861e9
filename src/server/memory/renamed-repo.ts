import { setTimeout as sleep } from 'node:timers/promises';
import { z } from 'zod';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { perServer } from '../core/per-server';
import { transaction } from '../core/transaction';
import { GithubDenied } from '../github/client';
import { workspaceRepository } from '../github/repository';
import { githubToken } from '../keys/github';
import { addressOf, keyByAddress } from './repos';

/** A run doesn't wait longer for GitHub. */
const WAIT_MS = 3000;
const MAX_ASKED = 30;

const HOST = 'github.com/';
const repository = z.object({ full_name: z.string() });

/** The addresses of each workspace of which GitHub has told since the start. */
const settled = perServer(() => new Set<string>());

const isSame = (one: string | null, other: string) => one?.toLowerCase() === other.toLowerCase();

/** The address to which GitHub leads from this one; null of a repository that is out of reach. */
async function presentAddress(ctx: ServerContext, orgId: string, address: string): Promise<string | null> {
  try {
    return HOST + (await workspaceRepository(ctx, orgId, `https://${address}`).read('', repository)).full_name;
  } catch (error) {
    if (error instanceof GithubDenied) return null;
    throw error;
  }
}

const isKnown = (db: Database, orgId: string, address: string): boolean =>
  db
    .prepare("SELECT 1 FROM memories WHERE org_id = ? AND tag = 'repo:' || ?")
    .get(orgId, keyByAddress(db, orgId, address) ?? '') !== undefined;

const isFormer = (db: Database, orgId: string, address: string): boolean =>
  db.prepare('SELECT 1 FROM former_repo_addresses WHERE org_id = ? AND address = ?').get(orgId, address) !== undefined;

/** The repositories on GitHub of which the memory holds something, the latest first. */
const knownAddresses = (db: Database, orgId: string): string[] =>
  db
    .prepare<unknown[], string>(
      `SELECT r.address FROM memory_repos r JOIN memories m ON m.org_id = r.org_id AND m.tag = 'repo:' || r.key
       WHERE r.org_id = ? AND r.address LIKE '${HOST}%' GROUP BY r.key ORDER BY max(m.seq) DESC LIMIT ${MAX_ASKED}`,
    )
    .pluck()
    .all(orgId);

/** From now on both addresses stand for one repository, which is called by the new one. */
function join(ctx: ServerContext, orgId: string, former: string, address: string): void {
  const { db } = ctx;
  const [key, other] = [keyByAddress(db, orgId, former), keyByAddress(db, orgId, address)];
  if (!key || key === other || isKnown(db, orgId, address)) return;
  const params = { orgId, key, other, former, address };
  transaction(ctx, () => {
    if (other) {
      db.prepare('UPDATE memories SET repo_key = @key WHERE org_id = @orgId AND repo_key = @other').run(params);
      db.prepare('DELETE FROM memory_repos WHERE org_id = @orgId AND key = @other').run(params);
    }
    db.prepare('UPDATE memory_repos SET address = @address WHERE org_id = @orgId AND key = @key').run(params);
    db.prepare('REPLACE INTO former_repo_addresses (org_id, address, key) VALUES (@orgId, @former, @key)').run(params);
  });
}

/** Asks GitHub, and answers what to do about it. */
async function look(ctx: ServerContext, orgId: string, address: string): Promise<() => void> {
  if (isFormer(ctx.db, orgId, address)) {
    const isTakenAnew = isSame(await presentAddress(ctx, orgId, address), address);
    const forget = 'DELETE FROM former_repo_addresses WHERE org_id = ? AND address = ?';
    return () => isTakenAnew && ctx.db.prepare(forget).run(orgId, address);
  }
  const known = knownAddresses(ctx.db, orgId);
  const present = await Promise.all(known.map((each) => presentAddress(ctx, orgId, each)));
  const index = present.findIndex((each) => isSame(each, address));
  return () => index >= 0 && join(ctx, orgId, known[index]!, present[index]!);
}

/** Has a repository that was renamed, or given to another owner, keep what the memory knows of it. */
export async function followRename(ctx: ServerContext, orgId: string, url: string): Promise<void> {
  const { db } = ctx;
  const address = addressOf(url) ?? '';
  const mark = `${orgId} ${address.toLowerCase()}`;
  if (!address.startsWith(HOST) || settled(ctx).has(mark) || !githubToken(ctx, orgId)) return;
  if (isKnown(db, orgId, address) && !isFormer(db, orgId, address)) return;
  // Without an answer the next run asks again.
  const act = await Promise.race([
    look(ctx, orgId, address).catch(() => undefined),
    sleep(WAIT_MS, undefined, { ref: false }),
  ]);
  if (!act || !db.open) return;
  act();
  settled(ctx).add(mark);
}
