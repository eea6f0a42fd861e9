import { setTimeout as delay } from 'node:timers/promises';
import type { ChatAttachment, ChatMessage } from '../../common/chat';
import { MAX_WHOLE_BYTES } from '../../common/worker';
import { sha256 } from '../../main/worker/workspace/sha256';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { Failure } from '../core/failure';
import { insertRow, putRow } from '../core/insert-row';
import { perServer } from '../core/per-server';
import { newId } from '../core/secrets';
import { afterCommit, transaction } from '../core/transaction';
import { MachineAway, machineLink } from '../machines/link';
import { changeMessage, type MessageRow } from '../runs/messages';
import type { RunRow } from '../runs/run';
import { bytesOf, mimeOf } from './artifact-file';
import { storeNamedFile } from './file-store';
import { type LeftOut, reportLeftOut } from './left-out-artifacts';

const FOLDER = 'artifacts';
const MAX_FILES = 50;
const PUBLISH_MS = 30_000;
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
const artifactUrl = ({ room_id, agent_id }: RunRow, path: string, hash: string) =>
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
async function copyArtifacts(ctx: ServerContext, run: RunRow, replies: string[]) {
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

const OWN_PATH = String.raw`(?:/opt/cursor/|\./)?artifacts/`;
/** An address in the text that means a file of the agent's own folder: a Markdown link's or a media tag's. Or code. */
const OWN_FILE_OR_CODE = new RegExp(
  [
    '```[^]*?```|`[^`\\n]+`',
    // Looking back over any number of blanks, at each of them, would hold the server up on a text full of them.
    String.raw`(?<=\]\(\s?<)${OWN_PATH}[^<>\n]+`,
    String.raw`(?<=\]\(\s?)${OWN_PATH}(?:[^()\s]|\([^()\s]*\))+`,
    String.raw`(?<=\bsrc=")${OWN_PATH}[^"\n]+`,
    String.raw`(?<=\bsrc=')${OWN_PATH}[^'\n]+`,
  ].join('|'),
  'g',
);

/** Points the links to the agent's own files to their copies, as far as `urlOf` knows one. */
export const withArtifactLinks = (text: string, urlOf: (path: string) => string | undefined): string =>
  text.replace(OWN_FILE_OR_CODE, (found) =>
    found.startsWith('`') ? found : (urlOf(decode(found.replace(/^.*?artifacts\//, ''))) ?? found),
  );

function linkedFiles(replies: string[]): Set<string> {
  const paths = new Set<string>();
  for (const reply of replies) withArtifactLinks(reply, (path) => void paths.add(path));
  return paths;
}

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

function decode(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}
