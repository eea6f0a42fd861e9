/** A swarm's records in the words that agents read, in prompts and in the tools' answers. */

import { shorten } from '../../common/shorten';
import type { SwarmHypothesis, SwarmLedger, SwarmPost } from '../../common/swarms';
import type { Database } from '../core/database';
import { agentsOf, handlesOf, workersOf } from './agent';
import { branchOf, swarmBranch } from './branches';
import { dollars } from './cost';
import { openCyclesOf } from './cycle';
import { MAX_CYCLES, roleFor } from './schedule';
import type { SwarmRow } from './swarm';
import { type TaskRow, taskHeadsOf } from './task';

/** Quoted, a text can't pass for the heading of another, such as a person's post. */
export const quoted = (text: string) => `> ${text.replace(/\r\n?|[\n\u2028\u2029]/g, '\n> ')}`;

export function authorOf({ authorRole, authorLabel }: SwarmPost): string {
  if (authorRole === 'system') return 'the server';
  return authorRole === 'human' ? `${authorLabel} (a person)` : `@${authorLabel} (${authorRole})`;
}

const postHeading = (post: SwarmPost) => `${post.id}: ${post.kind} in #${post.channel} by ${authorOf(post)}`;

export const postLine = (post: SwarmPost) => `${postHeading(post)}: “${shorten(post.bodyMd, 140)}”`;

export const postText = (post: SwarmPost) =>
  `${postHeading(post)}\n${quoted(post.bodyMd)}${post.refs.length > 0 ? `\n${quoted(`Refs: ${post.refs.join(', ')}`)}` : ''}`;

/** Gives a task's line: what it is, and who has it or what it waits for. */
export function taskLines(db: Database, swarm: SwarmRow): (task: TaskRow) => string {
  const handle = handlesOf(db, swarm.id);
  const statuses = new Map(taskHeadsOf(db, swarm.id).map(({ id, status }) => [id, status]));
  const roles = new Set(workersOf(db, swarm.id).flatMap(({ role, state }) => (state === 'ready' ? role : [])));
  return (task) => {
    const role = roleFor(task, swarm.phase);
    const blockers = task.blocked_by.map((id) => `${id} (${statuses.get(id)})`);
    const facts = [
      `${task.kind}, priority ${task.priority}`,
      task.owner_id ? handle(task.owner_id) : `for role ${role}`,
      blockers.length > 0 && `blocked by ${blockers.join(', ')}`,
      task.status === 'pending' && !roles.has(role) && `NO ${role} is there to take it`,
    ];
    return `${task.id} [${task.status}] ${task.title} (${facts.filter(Boolean).join('; ')})`;
  };
}

export const hypothesisLine = ({ id, status, title, elo, wins, matches, critiques }: SwarmHypothesis) =>
  `${id} [${status}] ${title} (Elo ${elo}; won ${wins} of ${matches} matches; critiques: ${critiques})`;

export function teamLines(db: Database, swarm: SwarmRow): string[] {
  const busy = new Set(openCyclesOf(db, swarm.id).map(({ agent_id }) => agent_id));
  const held = taskHeadsOf(db, swarm.id).filter(({ status }) => status === 'claimed');
  const agents = agentsOf(db, swarm.id);
  const lines = agents
    .filter(({ state }) => state !== 'retired')
    .map(({ id, label, role, state, backend, cycles, spent_usd, last_error }) => {
      const task = held.find(({ owner_id }) => owner_id === id);
      const status = state === 'error' ? `in error (${shorten(last_error!, 200)})` : busy.has(id) ? 'running' : 'idle';
      return `@${label} (${role}): ${status}${task ? `, holds ${task.id}` : ''}; ${backend}; cycles: ${cycles}; ${dollars(spent_usd)}`;
    });
  const retired = agents.filter(({ state }) => state === 'retired').map(({ label }) => label);
  return retired.length > 0 ? [...lines, `Retired, their labels are taken: ${retired.join(', ')}`] : lines;
}

export function limitsText(db: Database, swarm: SwarmRow, now: number): string {
  const { budget_usd: budget, spent_usd: spent, cycles_done: cycles, max_workers } = swarm;
  const minutes = Math.max(0, Math.floor((swarm.deadline_at! - (swarm.held_at ?? now)) / 60_000));
  const mean = cycles > 0 ? ` A cycle has cost ${dollars(spent / cycles)} on average.` : '';
  return [
    `Budget left: ${dollars(Math.max(0, budget - spent))} of ${dollars(budget)}.${mean}`,
    `Time left: ${Math.floor(minutes / 60)} h ${minutes % 60} min, and ${MAX_CYCLES - cycles} cycles for all agents together.`,
    `Places for more workers: ${Math.max(0, max_workers - workersOf(db, swarm.id).length)} of ${max_workers}. At most ${swarm.max_running} agents run at once.`,
  ].join('\n');
}

export function ledgerText(ledger: SwarmLedger | null): string {
  if (!ledger) return 'The ledger is empty.';
  const { progress } = ledger;
  const answer = (isSo: boolean) => (isSo ? 'yes' : 'no');
  const parts = {
    Plan: ledger.planMd,
    'Last progress check':
      progress &&
      `Progress: ${answer(progress.isProgressBeingMade)}. In a loop: ${answer(progress.isInLoop)}. Goal met: ${answer(progress.isRequestSatisfied)}.\nWhy: ${progress.reason}\nNext focus: ${progress.nextFocus}`,
    Facts: ledger.factsMd,
    Guesses: ledger.guessesMd,
    'Open questions': ledger.openQuestionsMd,
  };
  const written = Object.entries(parts).flatMap(([name, text]) => (text ? `### ${name}\n\n${text}` : []));
  return [`Revision ${ledger.revision}`, ...written].join('\n\n');
}

export function branchesText(db: Database, swarm: SwarmRow): string {
  const tasks = taskHeadsOf(db, swarm.id);
  const engineers = agentsOf(db, swarm.id)
    .filter(({ role, state, has_pushed }) => role === 'engineer' && (has_pushed || state !== 'retired'))
    .map((agent) => {
      const done = tasks.filter(({ owner_id, status }) => owner_id === agent.id && status === 'done');
      const facts = `${agent.has_pushed ? 'pushed' : 'nothing pushed yet'}; finished tasks: ${done.map(({ id }) => id).join(', ') || 'none'}`;
      return `- ${branchOf(swarm, agent)} is the branch of @${agent.label} (${facts})`;
    });
  return [
    `All begin at ${swarm.starting_ref}. Get the pushed ones with \`git fetch origin\`; they are then origin/<branch>.`,
    `- ${swarmBranch(swarm)} is the swarm’s branch, which the integrator writes (${swarm.head ? 'pushed' : 'nothing pushed yet'})`,
    ...engineers,
    swarm.pr_url ? `The pull request: ${swarm.pr_url}` : 'The pull request isn’t opened yet.',
  ].join('\n');
}
