import { setTimeout as delay } from 'node:timers/promises';
import type { ChatMessage } from '../../common/chat';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { Failure } from '../core/failure';
import { insertRow } from '../core/insert-row';
import { perServer } from '../core/per-server';
import { afterCommit } from '../core/transaction';
import { MachineAway } from '../machines/link';
import { changeMessage, type MessageRow } from '../runs/messages';
import type { RunRow } from '../runs/run';
import { withArtifactLinks } from './artifact-links';
import { artifactsOf, artifactUrl, copyArtifacts } from './artifacts';

const PUBLISH_MS = 30_000;

/** The copying that is under way for each agent. */
const publishing = perServer(() => new Map<string, Promise<void>>());

/** Resolves when the next run may write the agent's files anew. No machine may keep it waiting for long. */
export const artifactsPublished = (ctx: ServerContext, agentId: string) =>
  Promise.race([publishing(ctx).get(agentId), delay(PUBLISH_MS, undefined, { ref: false })]);

/** Within the transaction that ends a run: people are to get its files, whatever happens until then. */
export function publishLater(ctx: ServerContext, { id, agent_id: agentId }: RunRow): void {
  insertRow(ctx.db, 'unpublished_runs', { run_id: id, agent_id: agentId });
  afterCommit(ctx, () => publishRunsOf(ctx, agentId));
}

interface Unpublished {
  agentId: string;
  machineId: string;
  isHosted: 0 | 1;
}

/** The agents with files that people don't have yet, and where these lie. */
export const unpublishedAgents = (db: Database) =>
  db
    .prepare<[], Unpublished>(
      `SELECT DISTINCT u.agent_id AS agentId, r.machine_id AS machineId, m.hosted_agent IS NOT NULL AS isHosted
       FROM unpublished_runs u JOIN runs r ON r.id = u.run_id JOIN machines m ON m.id = r.machine_id`,
    )
    .all();

const unpublishedRunsOf = (db: Database, agentId: string) =>
  db
    .prepare<[string], RunRow>(
      'SELECT r.* FROM unpublished_runs u JOIN runs r ON r.id = u.run_id WHERE u.agent_id = ? ORDER BY r.rowid',
    )
    .all(agentId);

export function publishRunsOf(ctx: ServerContext, agentId: string): void {
  const { db } = ctx;
  const before = publishing(ctx).get(agentId);
  const publishAll = async () => {
    await before;
    for (const run of db.open ? unpublishedRunsOf(db, agentId) : []) {
      try {
        await publish(ctx, run);
      } catch (error) {
        // It takes up what is left when it is back.
        if (error instanceof MachineAway || !db.open) return;
        // A folder that is gone publishes nothing.
        if (!(error instanceof Failure)) console.error('[server] artifacts', error);
      }
      db.prepare('DELETE FROM unpublished_runs WHERE run_id = ?').run(run.id);
    }
  };
  const published = publishAll().finally(() => {
    if (publishing(ctx).get(agentId) === published) publishing(ctx).delete(agentId);
  });
  publishing(ctx).set(agentId, published);
}

/** Gives people the files that a run published: in its last reply, and wherever its text speaks of them. */
async function publish(ctx: ServerContext, run: RunRow): Promise<void> {
  const replies = ctx.db
    .prepare<[string], MessageRow>('SELECT * FROM messages WHERE run_id = ? AND call_id IS NULL ORDER BY ts DESC')
    .all(run.id)
    .map(({ body }): ChatMessage => JSON.parse(body))
    .filter(({ content, status }) => content && status === 'done');
  const texts = replies.map(({ content }) => content);
  const { attachments, leftOut } = await copyArtifacts(ctx, run, texts);
  const known = new Map(artifactsOf(ctx.db, run.agent_id).map(({ path, hash }) => [path, hash]));
  replies.forEach((reply, index) => {
    const content = withArtifactLinks(reply.content, (path) => {
      // An earlier state of what couldn't be copied would pass for this one.
      const hash = leftOut.has(path) ? undefined : known.get(path);
      return hash && artifactUrl(run, path, hash);
    });
    const isLast = index === 0 && attachments.length > 0;
    if (isLast || content !== reply.content) changeMessage(ctx, reply.id, { content, ...(isLast && { attachments }) });
  });
}
