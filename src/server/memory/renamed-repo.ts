import { setTimeout as sleep } from 'node:timers/promises';
import { z } from 'zod';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { Failure } from '../core/failure';
import { perServer } from '../core/per-server';
import { afterCommit, transaction } from '../core/transaction';
import { GithubDenied } from '../github/client';
import { workspaceRepository } from '../github/repository';
import { githubToken } from '../keys/github';
import { broadcastMemory } from './broadcast';
import { wakeMirror } from './mirror';
import { addressOf, keyByAddress, repoKeyFor } from './repos';
import { raiseEpoch } from './settings';
import type { Tag } from './tags';

/** The first run doesn't wait longer for GitHub, and those after it don't wait again. */
const WAIT_MS = 3000;
/** Without an answer, and of a former name, which another repository may take at any time. */
const ASK_AGAIN_MS = 5 * 60_000;
const MAX_ASKED = 30;

const HOST = 'github.com/';
const repository = z.object({ full_name: z.string() });

/** What GitHub was asked about the addresses of each workspace since the start, and how long that counts. */
const questions = perServer(() => new Map<string, { wait: Promise<unknown>; until: number }>());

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

const isSettled = (db: Database, orgId: string, address: string): boolean =>
  db
    .prepare(
      `SELECT 1 FROM memory_repos WHERE org_id = @orgId AND address = @address AND is_settled = 1
         AND EXISTS (SELECT 1 FROM memories WHERE org_id = @orgId AND tag = 'repo:' || key)`,
    )
    .get({ orgId, address }) !== undefined;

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
  if (!key || key === other) return;
  transaction(ctx, () => {
    if (other) takeOver(ctx, orgId, other, key);
    db.prepare('UPDATE memory_repos SET address = ? WHERE org_id = ? AND key = ?').run(address, orgId, key);
    db.prepare('REPLACE INTO former_repo_addresses (org_id, address, key) VALUES (?, ?, ?)').run(orgId, former, key);
  });
}

/** What runs have saved under the new name before GitHub's answer goes to the rest. */
function takeOver(ctx: ServerContext, orgId: string, other: string, key: string): void {
  const { db } = ctx;
  const tag: Tag = `repo:${key}`;
  const params = { orgId, other, key, tag, otherTag: `repo:${other}`, now: Date.now() };
  const run = (sql: string) => db.prepare(sql).run(params);
  run(`UPDATE receipt_memories SET tag = @tag WHERE tag = @otherTag
    AND receipt_id IN (SELECT id FROM memory_receipts WHERE org_id = @orgId)`);
  run(`UPDATE memory_receipts SET repo_key = @key, tags = replace(tags, json_quote(@otherTag), json_quote(@tag))
    WHERE org_id = @orgId AND repo_key = @other`);
  run('UPDATE memories SET repo_key = @key WHERE org_id = @orgId AND repo_key = @other');
  const { changes } = run('UPDATE memories SET tag = @tag WHERE org_id = @orgId AND tag = @otherTag');
  for (const table of ['forgotten_facts', 'memory_audit']) {
    run(`UPDATE ${table} SET tag = @tag WHERE org_id = @orgId AND tag = @otherTag`);
  }
  run('DELETE FROM memory_repos WHERE org_id = @orgId AND key = @other');
  run('UPDATE former_repo_addresses SET key = @key WHERE org_id = @orgId AND key = @other');
  if (changes === 0) return;
  // Supermemory's copies follow one by one.
  run('UPDATE memory_mirror SET resends = 0, due_at = @now WHERE org_id = @orgId AND tag = @otherTag');
  afterCommit(ctx, wakeMirror(ctx));
  raiseEpoch(db, orgId);
  broadcastMemory(ctx, orgId, tag, 'memory-updated', 'memory-epoch-bumped');
}

/** Asks GitHub, and answers what to do about it. */
async function look(ctx: ServerContext, orgId: string, address: string): Promise<() => void> {
  const { db } = ctx;
  const leadsElsewhere = isFormer(db, orgId, address) && !isSame(await presentAddress(ctx, orgId, address), address);
  if (leadsElsewhere) return () => {};
  const known = knownAddresses(db, orgId).filter((each) => !isSame(each, address));
  const present = await Promise.all(known.map((each) => presentAddress(ctx, orgId, each)));
  return () => {
    db.prepare('DELETE FROM former_repo_addresses WHERE org_id = ? AND address = ?').run(orgId, address);
    // That may be the same repository, which has got its former name back.
    known.forEach((former, at) => {
      if (isSame(present[at]!, address)) join(ctx, orgId, former, present[at]!);
    });
    // A run that is the first there has yet to record it.
    const key = repoKeyFor(db, orgId, address);
    db.prepare('UPDATE memory_repos SET is_settled = 1 WHERE org_id = ? AND key = ?').run(orgId, key);
  };
}

/** Has a repository that was renamed, or given to another owner, keep what the memory knows of it. */
export async function followRename(ctx: ServerContext, orgId: string, url: string): Promise<void> {
  const { db } = ctx;
  const address = addressOf(url) ?? '';
  if (!address.startsWith(HOST) || !githubToken(ctx, orgId)) return;
  const asked = questions(ctx);
  const wasFormer = isFormer(db, orgId, address);
  // What was told of a present name doesn't count for a former one.
  const mark = `${orgId} ${address.toLowerCase()} ${wasFormer}`;
  const before = asked.get(mark);
  if (before && before.until > Date.now()) return void (await before.wait);
  if (isSettled(db, orgId, address) && !wasFormer) return;
  const answer = look(ctx, orgId, address)
    .then((act) => {
      if (!db.open) return;
      act();
      if (!wasFormer) question.until = Infinity;
    })
    .catch((error) => {
      if (db.open && !(error instanceof Failure)) console.error('[server] renamed repository', error);
    });
  const wait = Promise.race([answer, sleep(WAIT_MS, undefined, { ref: false })]);
  const question = { wait, until: Date.now() + ASK_AGAIN_MS };
  asked.set(mark, question);
  await wait;
}
