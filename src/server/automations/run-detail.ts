import type { AutomationRunDetail, RunArtifact, RunTranscriptEntry } from '../../common/automations';
import type { ChatMessage } from '../../common/chat';
import type { Person, ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { hashCode } from '../core/secrets';
import { TaggedJson } from '../core/tagged-json';
import { jobOfRun } from '../jobs/job';
import { withoutSecrets } from '../jobs/keys';
import type { MessageRow } from '../runs/messages';
import { absenceOfRun } from './absence';
import { HELD } from './approval';
import { artifactsOfRun, runFileLinker } from './artifacts';
import { draftRecords, draftsOfRuns } from './drafts';
import { seesRun } from './rights';
import { type AutomationRunRow, agentRunsOf, settingsOfRun } from './run';
import { runRecord } from './snapshot';

/** Some calls show whole files. All of a run share this much, and each has at least a little. */
const DETAILS_LENGTH = 2_000_000;
const MIN_DETAIL = 1000;

const OF_RUN = 'FROM automation_turns t CROSS JOIN messages m ON m.run_id = t.id WHERE t.run_id = ?';

function entriesOf({ id, call_id, path }: MessageRow, message: ChatMessage, maxDetail: number): RunTranscriptEntry[] {
  const { role, content, thinking, status, toolName = 'tool', integration } = message;
  if (call_id) {
    // A tool's own id for a call may come again after an approval.
    const call = { callId: id, name: toolName, path: path ?? undefined, integration };
    const detail = content.length > maxDetail ? `${content.slice(0, maxDetail)}\n…` : content;
    if (status === 'streaming') return [{ kind: 'tool_start', ...call, detail }];
    return [
      { kind: 'tool_start', ...call },
      { kind: 'tool_done', ...call, detail, isError: status === 'error' || undefined },
    ];
  }
  if (role !== 'assistant') return [];
  const entries: RunTranscriptEntry[] = thinking ? [{ kind: 'thinking', text: thinking }] : [];
  return content.trim() ? [...entries, { kind: status === 'error' ? 'error' : 'assistant', text: content }] : entries;
}

/** With the files that a room's agent gave along with its reply. */
function readTranscript(db: Database, run: AutomationRunRow, messages: number) {
  const maxDetail = Math.max(MIN_DETAIL, Math.floor(DETAILS_LENGTH / Math.max(1, messages)));
  const transcript: RunTranscriptEntry[] = [];
  const files: RunArtifact[] = [];
  const linkFiles = runFileLinker(db, run.id);
  for (const { id, prompt: text } of agentRunsOf(db, run.id)) {
    if (run.room_id) {
      transcript.push({ kind: 'room_turn', roomId: run.room_id, agentId: settingsOfRun(run).agent_id!, text });
    }
    // After some months the prompt is gone.
    else if (text) transcript.push({ kind: 'user', text });
    for (const row of db.prepare<[string], MessageRow>('SELECT * FROM messages WHERE run_id = ? ORDER BY ts').all(id)) {
      const message: ChatMessage = JSON.parse(row.body);
      // As in the run's result, which repeats the last reply.
      if (!row.call_id) message.content = linkFiles(message.content);
      const isOpen = run.step !== null && message.content === HELD;
      transcript.push(...entriesOf(row, isOpen ? { ...message, status: 'streaming' } : message, maxDetail));
      files.push(...(message.attachments ?? []));
    }
  }
  return { transcript, files };
}

/** The steps are only put together for a caller who doesn't have them yet. */
export function runDetail(
  ctx: ServerContext,
  person: Person,
  run: AutomationRunRow,
): AutomationRunDetail | TaggedJson<AutomationRunDetail> {
  const { db } = ctx;
  if (!seesRun(db, person, run)) return { ...runRecord(run, false), transcript: [], drafts: [], artifacts: [] };
  const drafts = draftsOfRuns(db, [run.id]);
  const known = {
    ...runRecord(run, true, drafts),
    absence: absenceOfRun(ctx, run),
    outputText: run.output ?? undefined,
    drafts: draftRecords(db, drafts),
    artifacts: artifactsOfRun(db, run.id),
  };
  const extent = db
    .prepare<[string], { messages: number }>(
      `SELECT count(*) AS messages, total(streaming) AS open, total(octet_length(body)) AS bytes ${OF_RUN}`,
    )
    .get(run.id)!;
  return new TaggedJson(hashCode(JSON.stringify([known, extent, run.turn_id])), () => {
    const { transcript, files } = readTranscript(db, run, extent.messages);
    const detail: AutomationRunDetail = { ...known, transcript, artifacts: [...known.artifacts, ...files] };
    const json = JSON.stringify(detail);
    if (run.settings === null) return Buffer.from(json);
    // The whole workspace reads it, and an agent can print its person's key. Its job is gone after some months.
    const owner = { backend: run.backend, person_id: settingsOfRun(run).actor_id, org_id: run.org_id };
    return Buffer.from(withoutSecrets(ctx, jobOfRun(db, run.turn_id ?? '') ?? owner, json));
  });
}
