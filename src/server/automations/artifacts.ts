import type { RunArtifact } from '../../common/automations';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { insertRow } from '../core/insert-row';
import { newId } from '../core/secrets';
import type { FinishedRun } from '../jobs/owner';
import { withArtifactLinks } from '../uploads/artifact-links';
import { inFolder, nameOf } from '../uploads/artifacts';
import { storeNamedFile } from '../uploads/file-store';
import type { AutomationRunRow } from './run';

interface ArtifactRow {
  id: string;
  path: string;
  mime: string;
  size: number;
}

const rowsOf = (db: Database, runId: string) =>
  db.prepare<[string], ArtifactRow>('SELECT * FROM automation_artifacts WHERE run_id = ? ORDER BY path').all(runId);

const urlOf = (runId: string, id: string) => `/api/automations/runs/${runId}/artifacts/${id}`;

/** The copies of what a fresh agent left for people. */
export const artifactsOfRun = (db: Database, runId: string): RunArtifact[] =>
  rowsOf(db, runId).map(({ id, path, mime, size }) => ({ id, name: nameOf(path), mime, size, url: urlOf(runId, id) }));

/** Points a reply's links to the agent's own files to their copies. */
export function runFileLinker(db: Database, runId: string): (reply: string) => string {
  const ids = new Map(rowsOf(db, runId).map(({ path, id }) => [path, id]));
  if (ids.size === 0) return (reply) => reply;
  return (reply) => withArtifactLinks(reply, (path) => (ids.has(path) ? urlOf(runId, ids.get(path)!) : undefined));
}

/** Copies them before the place goes. Can be repeated. */
export async function saveArtifacts(ctx: ServerContext, run: AutomationRunRow, finished: FinishedRun): Promise<void> {
  const saved = rowsOf(ctx.db, run.id).map(({ path }) => path);
  for (const path of await finished.listArtifacts()) {
    const file = !saved.includes(inFolder(path)) && (await finished.readFile(path));
    if (!file) continue;
    const id = newId('art_');
    const row = { id, run_id: run.id, path: inFolder(path), mime: file.mime, size: file.bytes.length };
    await storeNamedFile(ctx, run.automation_id, id, file.bytes, () => insertRow(ctx.db, 'automation_artifacts', row));
  }
}
