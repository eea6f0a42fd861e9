import type { ChatAttachment } from '../../common/chat';
import { MAX_WHOLE_BYTES } from '../../common/worker';
import { sha256 } from '../../main/worker/workspace/sha256';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { putRow } from '../core/insert-row';
import { newId } from '../core/secrets';
import { transaction } from '../core/transaction';
import { MachineAway, machineLink } from '../machines/link';
import type { RunRow } from '../runs/run';
import { bytesOf, mimeOf } from './artifact-file';
import { linkedFiles } from './artifact-links';
import { storeNamedFile } from './file-store';
import { type LeftOut, reportLeftOut } from './left-out-artifacts';

const FOLDER = 'artifacts';
const MAX_FILES = 50;
const MAX_FOLDERS = 10;
const MAX_SIZE = `${MAX_WHOLE_BYTES >> 20} MB`;

/** What every run of a room or an automation is told. */
export const ARTIFACTS_NOTE = `Put files that are meant for people (reports, pictures, exports; up to ${MAX_SIZE} each) into ${FOLDER}/ in your folder: they get them after your turn.`;

export interface ArtifactRow {
  agent_id: string;
  path: string;
  file_id: string;
  mime: string;
  size: number;
  hash: string;
}

export const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1);

export const artifactsOf = (db: Database, agentId: string) =>
  db.prepare<[string], ArtifactRow>('SELECT * FROM artifacts WHERE agent_id = ? ORDER BY path').all(agentId);

export const artifactAt = (db: Database, agentId: string, path: string) =>
  db.prepare<string[], ArtifactRow>('SELECT * FROM artifacts WHERE agent_id = ? AND path = ?').get(agentId, path);

/** The state that a reply's address names: the start of its hash. */
export const artifactVersion = (db: Database, agentId: string, path: string, version: string) =>
  db
    .prepare<string[], ArtifactRow>(
      'SELECT * FROM artifact_versions WHERE agent_id = ? AND path = ? AND substr(hash, 1, length(?)) = ?',
    )
    .get(agentId, path, version, version);

/** Each reply goes on showing the file as its run left it. */
export const artifactUrl = ({ room_id, agent_id }: RunRow, path: string, hash: string) =>
  `/api/rooms/${room_id}/agents/${agent_id}/artifacts/download?path=${encodeURIComponent(path)}&v=${hash.slice(0, 12)}`;

type LeaveOut = (path: string, reason: string) => void;

export const inFolder = (path: string) => path.slice(FOLDER.length + 1);

interface PublishedFile {
  path: string;
  /** False for one that only the reply speaks of. Early workers don't tell. */
  isChanged?: boolean;
}

/** What a run made or changed in its folder for people, and what its replies link to, from the top down. */
export async function listPublished(
  ctx: ServerContext,
  run: Pick<RunRow, 'machine_id' | 'folder'> & { runIds: string[] },
  replies: string[],
  leaveOut: LeaveOut,
): Promise<PublishedFile[]> {
  const { machine_id: machineId, folder: repoPath, runIds } = run;
  const list = async (path: string) =>
    (await machineLink(ctx).request(machineId, 'worker:workspace-dir', { repoPath, path, runIds })).entries;

  const top = await list('');
  if (!top.some(({ name, type }) => name === FOLDER && type === 'dir')) return [];
  const linked = linkedFiles(replies);
  const folders = [FOLDER];
  const files: PublishedFile[] = [];
  for (const folder of folders) {
    for (const { path, type, sizeBytes = 0, isChanged } of await list(folder)) {
      if (type === 'dir') {
        if (folders.length < MAX_FOLDERS) folders.push(path);
        else if (isChanged !== false) leaveOut(`${path}/`, `more than ${MAX_FOLDERS} folders`);
      } else if (isChanged === false && !linked.has(inFolder(path))) continue;
      else if (sizeBytes > MAX_WHOLE_BYTES) leaveOut(path, `larger than ${MAX_SIZE}`);
      else if (files.length < MAX_FILES) files.push({ path, isChanged });
      else leaveOut(path, `more than ${MAX_FILES} files`);
    }
  }
  return files;
}

/** Null when the machine doesn't hand it out. */
async function copyArtifact(
  ctx: ServerContext,
  run: RunRow,
  source: string,
): Promise<(ArtifactRow & { isNew: boolean }) | null> {
  const { db } = ctx;
  const path = inFolder(source);
  const known = artifactAt(db, run.agent_id, path);
  const answer = await machineLink(ctx)
    .request(run.machine_id, 'worker:workspace-file', {
      repoPath: run.folder,
      path: source,
      whole: { knownHash: known?.hash },
    })
    // One file that is gone or closed doesn't cost the others.
    .catch((error) => (error instanceof MachineAway ? Promise.reject(error) : null));
  if (known && answer?.file.hash === known.hash) return { ...known, isNew: false };
  const bytes = answer && bytesOf(answer.file);
  if (!bytes) return null;
  const hash = await sha256(bytes);
  if (hash === known?.hash) return { ...known, isNew: false };
  const earlier = artifactVersion(db, run.agent_id, path, hash);
  const row = earlier ?? {
    agent_id: run.agent_id,
    path,
    hash,
    file_id: newId('art_'),
    mime: mimeOf(answer.file),
    size: bytes.length,
  };
  const addRows = () =>
    transaction(ctx, () => {
      for (const table of ['artifact_versions', 'artifacts']) putRow<ArtifactRow>(db, table, row);
    });
  if (earlier) addRows();
  else await storeNamedFile(ctx, run.room_id, row.file_id, bytes, addRows);
  return { ...row, isNew: true };
}

/** Copies what a run left for people, so that it stays when the machine goes or the next run writes it anew. */
export async function copyArtifacts(ctx: ServerContext, run: RunRow, replies: string[]) {
  const leftOut: LeftOut = new Map();
  const leaveOut: LeaveOut = (path, reason) => {
    if (!leftOut.has(reason)) leftOut.set(reason, []);
    leftOut.get(reason)!.push(inFolder(path));
  };
  const attachments: ChatAttachment[] = [];
  for (const { path, isChanged } of await listPublished(ctx, { ...run, runIds: [run.id] }, replies, leaveOut)) {
    const copy = await copyArtifact(ctx, run, path);
    if (!copy) leaveOut(path, 'the machine didn’t hand it out');
    // A picture that was taken again is shown again, even if it is the same.
    if (!copy || !(isChanged ?? copy.isNew)) continue;
    const { file_id, mime, size, hash } = copy;
    attachments.push({ id: file_id, name: nameOf(path), mime, size, url: artifactUrl(run, copy.path, hash) });
  }
  reportLeftOut(ctx, run, leftOut);
  return { attachments, leftOut: new Set([...leftOut.values()].flat()) };
}
