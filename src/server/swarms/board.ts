import type { SwarmPost } from '../../common/swarms';
import type { Database } from '../core/database';
import { type AgentRow, agentsOf, reviveAgent } from './agent';
import { insertPost } from './post';
import { updateSwarm } from './swarm';
import { addWake } from './wake';

export type PostContent = Pick<SwarmPost, 'channel' | 'kind' | 'bodyMd'> & { refs?: string[] };

/** Not the middle of an address, nor a package's scope. */
const HANDLE = /(?<![\w@./-])@([a-z0-9]+(?:-+[a-z0-9]+)*)(?![a-z0-9/]|-+[a-z0-9])/gi;

function mentionedIn(agents: AgentRow[], text: string): AgentRow[] {
  const labels = new Set([...text.matchAll(HANDLE)].map(([, label]) => label!.toLowerCase()));
  return [...labels].flatMap((label) => agents.find((agent) => agent.label === label) ?? []);
}

/** A post that wakes nobody. */
export const postQuietly = (db: Database, swarmId: string, author: AgentRow | null, content: PostContent) =>
  insertPost(db, swarmId, {
    authorRole: author?.role ?? 'system',
    authorLabel: author?.label ?? 'Nuvra',
    refs: [],
    ...content,
    mentions: [],
  });

/** Wakes those that it mentions. A question also wakes the orchestrator, and its author waits for that cycle. */
export function postAsAgent(db: Database, author: AgentRow, content: PostContent, { asks = false } = {}): SwarmPost {
  const { swarm_id, role, label } = author;
  const others = agentsOf(db, swarm_id).filter(({ id }) => id !== author.id);
  const mentioned = mentionedIn(others, content.bodyMd);
  const mentions = mentioned.map(({ id }) => id);
  const post = insertPost(db, swarm_id, { authorRole: role, authorLabel: label, refs: [], ...content, mentions });
  for (const agent of others.filter(({ state }) => state !== 'retired')) {
    const wake = { swarm_id, agent_id: agent.id, from_agent_id: author.id };
    if (asks && agent.role === 'orchestrator') {
      addWake(db, { ...wake, kind: 'question', text: `@${label} asked a question in ${post.id} and waits for you.` });
    } else if (mentioned.includes(agent)) {
      if (role === 'orchestrator') reviveAgent(db, agent);
      addWake(db, { ...wake, kind: 'mention', text: `@${label} mentioned you in ${post.id}.` });
    }
  }
  return post;
}

/** Wakes the orchestrator and those that it mentions. `deed` says what the person did, as in "approved the build". */
export function postAsPerson(db: Database, swarmId: string, name: string, deed: string, content: PostContent) {
  const agents = agentsOf(db, swarmId);
  const mentioned = mentionedIn(agents, content.bodyMd);
  const mentions = mentioned.map(({ id }) => id);
  const post = insertPost(db, swarmId, { authorRole: 'human', authorLabel: name, refs: [], ...content, mentions });
  for (const agent of agents) {
    if (agent.state === 'retired' || (agent.role !== 'orchestrator' && !mentioned.includes(agent))) continue;
    reviveAgent(db, agent);
    const text = `A person ${deed}: see ${post.id}.`;
    addWake(db, { swarm_id: swarmId, agent_id: agent.id, kind: 'news', from_agent_id: null, text });
  }
  updateSwarm(db, swarmId, { stalls: 0 });
  return post;
}
