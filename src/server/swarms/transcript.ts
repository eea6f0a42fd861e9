/*
 * Turns the stored chat messages of one swarm agent into the transcript that a poll receives. The
 * swarm's id stands in as the room id of its messages, so prompts and replies live in the ordinary
 * messages table. transcriptOf first reads a small state to tag the answer, and leaves reading,
 * filtering and shortening to a callback, while entriesOf gives the whole entries.
 */
import type { ChatMessage } from '../../common/chat';
import { beginning } from '../../common/shorten';
import type { SwarmAgentMessage, SwarmTranscript } from '../../common/swarms';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { hashCode } from '../core/secrets';
import { TaggedJson } from '../core/tagged-json';
import type { JobRow } from '../jobs/job';
import { addMessage, changeMessage } from '../runs/messages';
import type { AgentRow } from './agent';

const MAX_DETAIL = 300;

/** A run whose start a restart cut short is given its prompt again. */
export function storePrompt(ctx: ServerContext, job: JobRow, content: string): void {
  // The id follows from the run alone, so a second call for run "r1" aims at "prompt_r1" again and
  // changes that message instead of adding another.
  const id = `prompt_${job.run_id}`;
  if (changeMessage(ctx, id, { content })) return;
  addMessage(ctx, { id, roomId: job.owner_id, agentId: job.agent_id, role: 'user', content }, { runId: job.run_id! });
}

function toEntry({ cycle, body }: { cycle: number; body: string }): SwarmAgentMessage {
  const { id, ts, role, content, status, toolName }: ChatMessage = JSON.parse(body);
  const entry = { id, cycle, ts, content };
  if (role === 'tool') return { ...entry, role, toolName, status: status === 'streaming' ? 'running' : status };
  // A user's message keeps its role even when its status is an error.
  return { ...entry, role: role === 'user' ? role : status === 'error' ? 'error' : 'assistant' };
}

/** Oldest first, with every detail whole. Some have no text, such as a thought that no word followed. */
export const entriesOf = (db: Database, agent: AgentRow, afterTs = 0, limit = -1): SwarmAgentMessage[] =>
  db
    .prepare<unknown[], { cycle: number; body: string }>(
      `SELECT c.number AS cycle, m.body FROM messages m
         JOIN runs r ON r.id = m.run_id JOIN swarm_cycles c ON c.id = r.details ->> '$.jobId'
       WHERE m.room_id = ? AND m.agent_id = ? AND m.ts > ? ORDER BY m.ts LIMIT ?`,
    )
    .all(agent.swarm_id, agent.id, afterTs, limit)
    .map(toEntry);

export const isShown = ({ role, content }: SwarmAgentMessage) => role === 'tool' || content.trim() !== '';

function withShortDetail(entry: SwarmAgentMessage): SwarmAgentMessage {
  const isLong = entry.role === 'tool' && entry.content.length > MAX_DETAIL;
  // One character is left for the ellipsis: 300 characters stay whole, while of 301 the first 299
  // are asked for.
  return isLong ? { ...entry, content: `${beginning(entry.content, MAX_DETAIL - 1)}…` } : entry;
}

/** Only messages that still stream can change, so a poll that finds nothing new reads no others. */
export function transcriptOf(db: Database, agent: AgentRow): TaggedJson<SwarmTranscript> {
  const state = db
    .prepare(
      `SELECT max(ts), (SELECT group_concat(body) FROM messages INDEXED BY streaming_messages
                        WHERE room_id = @swarm_id AND streaming = 1 AND agent_id = @id)
       FROM messages WHERE room_id = @swarm_id AND agent_id = @id`,
    )
    .raw()
    .get(agent);
  // A message that stops streaming drops out of the second value, so its end changes the tag even
  // when no newer message has come.
  return new TaggedJson(hashCode(JSON.stringify([agent.id, agent.notes_md, state])), () => {
    const messages = entriesOf(db, agent).filter(isShown).map(withShortDetail);
    return Buffer.from(JSON.stringify({ notesMd: agent.notes_md || undefined, messages } satisfies SwarmTranscript));
  });
}
