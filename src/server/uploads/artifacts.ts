import type { ChatAttachment, ChatMessage } from '../../common/chat';
import { MAX_WHOLE_BYTES } from '../../common/worker';
import { sha256 } from '../../main/worker/workspace/sha256';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { newId } from '../core/secrets';
import { machineLink } from '../machines/link';
import { changeMessage, type MessageRow } from '../runs/messages';
import type { RunRow } from '../runs/run';
import { bytesOf, mimeOf } from './artifact-file';
import { removeStoredFile, storeFile } from './file-store';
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

/** Windows cache a file by its address, so a rewritten one needs a new one. */
const artifactUrl = ({ room_id, agent_id }: RunRow, path: string, hash: string) =>
  `/api/rooms/${room_id}/agents/${agent_id}/artifacts/download?path=${encodeURIComponent(path)}&v=${hash.slice(0, 12)}`;

type LeaveOut = (path: string, reason: string) => void;

export const inFolder = (path: string) => path.slice(FOLDER.length + 1);

/** The files to copy, from the top down. */
export async function listPublished(
  ctx: ServerContext,
  run: Pick<RunRow, 'machine_id' | 'folder'>,
  leaveOut: LeaveOut,
): Promise<string[]> {
  const list = async (path: string) =>
    (await machineLink(ctx).request(run.machine_id, 'worker:workspace-dir', { repoPath: run.folder, path })).entries;

  const top = await list('');
  if (!top.some(({ name, type }) => name === FOLDER && type === 'dir')) return [];
  const folders = [FOLDER];
  const files: string[] = [];
  for (const folder of folders) {
    for (const { path, type, sizeBytes = 0 } of await list(folder)) {
      if (type === 'dir') {
        if (folders.length < MAX_FOLDERS) folders.push(path);
        else leaveOut(`${path}/`, `more than ${MAX_FOLDERS} folders`);
      } else if (sizeBytes > MAX_WHOLE_BYTES) leaveOut(path, `larger than ${MAX_SIZE}`);
      else if (files.length < MAX_FILES) files.push(path);
      else leaveOut(path, `more than ${MAX_FILES} files`);
    }
  }
  return files;
}

/** Null when there is no new copy. */
async function copyArtifact(
  ctx: ServerContext,
  run: RunRow,
  source: string,
  leaveOut: LeaveOut,
): Promise<ChatAttachment | null> {
  const { db } = ctx;
  const path = inFolder(source);
  const knownHash = artifactAt(db, run.agent_id, path)?.hash;
  const answer = await machineLink(ctx)
    .request(run.machine_id, 'worker:workspace-file', { repoPath: run.folder, path: source, whole: { knownHash } })
    // One file that is gone or closed doesn't cost the others.
    .catch(() => null);
  if (knownHash && answer?.file.hash === knownHash) return null;
  const bytes = answer && bytesOf(answer.file);
  if (!bytes) {
    leaveOut(source, 'the machine didn’t hand it out');
    return null;
  }
  const hash = await sha256(bytes);
  if (hash === knownHash) return null;
  const fileId = newId('art_');
  const mime = mimeOf(answer.file);
  await storeFile(ctx, run.room_id, fileId, bytes);
  const before = artifactAt(db, run.agent_id, path);
  db.prepare(
    'INSERT OR REPLACE INTO artifacts (agent_id, path, file_id, mime, size, hash) VALUES (?, ?, ?, ?, ?, ?)',
  ).run(run.agent_id, path, fileId, mime, bytes.length, hash);
  if (before) await removeStoredFile(ctx, run.room_id, before.file_id);
  return {
    id: fileId,
    name: nameOf(path),
    mime,
    size: bytes.length,
    url: artifactUrl(run, path, hash),
  };
}

/** Copies what the agent published in its folder, so that it stays when the machine goes. Answers what is new. */
async function copyArtifacts(ctx: ServerContext, run: RunRow): Promise<ChatAttachment[]> {
  const leftOut: LeftOut = new Map();
  const leaveOut: LeaveOut = (path, reason) => {
    if (!leftOut.has(reason)) leftOut.set(reason, []);
    leftOut.get(reason)!.push(inFolder(path));
  };
  const added: ChatAttachment[] = [];
  for (const source of await listPublished(ctx, run, leaveOut)) {
    const copy = await copyArtifact(ctx, run, source, leaveOut);
    if (copy) added.push(copy);
  }
  reportLeftOut(ctx, run, leftOut);
  return added;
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

/** Gives people the files that a run published: in its last reply, and wherever its text speaks of them. */
export async function publishArtifacts(ctx: ServerContext, run: RunRow): Promise<void> {
  const added = await copyArtifacts(ctx, run);
  const known = new Map(artifactsOf(ctx.db, run.agent_id).map(({ path, hash }) => [path, hash]));
  if (known.size === 0) return;
  const replies = ctx.db
    .prepare<[string], MessageRow>('SELECT * FROM messages WHERE run_id = ? AND call_id IS NULL ORDER BY ts DESC')
    .all(run.id)
    .map(({ body }): ChatMessage => JSON.parse(body))
    .filter(({ content, status }) => content && status === 'done');
  replies.forEach((reply, index) => {
    const content = withArtifactLinks(reply.content, (path) => {
      const hash = known.get(path);
      return hash && artifactUrl(run, path, hash);
    });
    const attachments = index === 0 && added.length > 0 ? added : undefined;
    if (attachments || content !== reply.content) {
      changeMessage(ctx, reply.id, { content, ...(attachments && { attachments }) });
    }
  });
}

function decode(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}
