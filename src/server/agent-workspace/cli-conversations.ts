import { createReadStream, existsSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import Sqlite from 'better-sqlite3';
import type { JsonRecord } from '../../common/json-record';
import type { AgentBackendKind } from '../../common/worker';
import { asRecord, asText } from '../../main/worker/events/json';

/** Something that a person or an agent said in the agent tool's own window. */
export interface Said {
  role: 'user' | 'assistant';
  text: string;
  at: number;
}

/** What was said after a moment in the conversations that a tool keeps in a home folder, in order. */
export async function saidAfter(backend: AgentBackendKind, home: string, after: number): Promise<Said[]> {
  const said = await READERS[backend](home, after);
  return said.filter(({ text, at }) => text.trim() && at > after).sort((a, b) => a.at - b.at);
}

const READERS: Record<AgentBackendKind, (home: string, after: number) => Promise<Said[]>> = {
  'claude-code': (home, after) => readLines(join(home, '.claude', 'projects'), after, readClaudeLine),
  codex: (home, after) => readLines(join(home, '.codex', 'sessions'), after, readCodexLine),
  opencode: async (home, after) => readOpencode(join(home, '.local', 'share', 'opencode', 'opencode.db'), after),
  cursor: async () => [],
};

/** Reads the conversations that changed since then; each is a file of one record a line. */
async function readLines(folder: string, after: number, read: (line: JsonRecord) => Said | null): Promise<Said[]> {
  const said: Said[] = [];
  for (const name of await readdir(folder, { recursive: true }).catch(() => [])) {
    const path = join(folder, name);
    if (!name.endsWith('.jsonl') || (await stat(path)).mtimeMs <= after) continue;
    for await (const line of createInterface({ input: createReadStream(path) })) {
      // Most lines are long and hold no talk.
      if (!/"(role|type)":\s*"(user|assistant|UserMessage|AgentMessage)"/.test(line)) continue;
      try {
        const found = read(JSON.parse(line));
        if (found) said.push(found);
      } catch (error) {
        // The last line may still be in the making.
        if (!(error instanceof SyntaxError)) throw error;
      }
    }
  }
  return said;
}

const textOf = (content: unknown): string =>
  typeof content === 'string'
    ? content
    : (Array.isArray(content) ? content : [])
        .filter((part) => /^text$/i.test(asText(part?.type)))
        .map((part) => asText(part.text))
        .join('\n\n');

function readClaudeLine(line: JsonRecord): Said | null {
  const role = line.type;
  if ((role !== 'user' && role !== 'assistant') || line.isSidechain || line.isMeta) return null;
  const message = asRecord(line.message);
  // The tool writes its summaries, errors and notes as if the person or the model had said them.
  if (line.isCompactSummary || message?.model === '<synthetic>') return null;
  const text = textOf(message?.content);
  if (/^\s*(<(command|local-command|bash|task)-|\[Request interrupted by user)/.test(text)) return null;
  return { role, text, at: Date.parse(asText(line.timestamp)) };
}

function readCodexLine(line: JsonRecord): Said | null {
  const payload = asRecord(line.payload);
  const item = asRecord(payload?.item);
  const role = item?.type === 'UserMessage' ? 'user' : item?.type === 'AgentMessage' ? 'assistant' : null;
  if (payload?.type !== 'item_completed' || !role) return null;
  return { role, text: textOf(item?.content), at: Date.parse(asText(line.timestamp)) };
}

function readOpencode(path: string, after: number): Said[] {
  if (!existsSync(path)) return [];
  const db = new Sqlite(path, { readonly: true });
  try {
    return db
      .prepare<[number], Said>(
        `SELECT m.data ->> 'role' AS role, p.data ->> 'text' AS text, p.time_created AS at
         FROM part p JOIN message m ON m.id = p.message_id JOIN session s ON s.id = p.session_id
         WHERE p.time_created > ? AND s.parent_id IS NULL AND p.data ->> 'type' = 'text'
           AND p.data ->> 'synthetic' IS NULL`,
      )
      .all(after);
  } finally {
    db.close();
  }
}
