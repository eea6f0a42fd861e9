/** The files of an export. Each is read from the store only when its turn has come. */

import type { SwarmAgentMessage, SwarmExportScope, SwarmPost } from '../../common/swarms';
import { withClosedCode } from '../core/closed-code';
import type { Database } from '../core/database';
import { type AgentRow, agentsOf, handlesOf } from './agent';
import { artifactContent, artifactsOf } from './artifact';
import { dollars } from './cost';
import { authorOf, hypothesisLine, ledgerText, taskLines } from './describe';
import { eventsOf } from './event';
import { critiquesOf, hypothesesOf, matchesOf } from './hypothesis';
import { ledgerOf } from './ledger';
import { postsOf } from './post';
import { byElo } from './ranking';
import { agentRecords } from './snapshot';
import { type SwarmRow, swarmRecord } from './swarm';
import { taskRecord, tasksOf } from './task';
import { entriesOf, isShown } from './transcript';
import { zipNamer } from './zip-names';

export type ExportFile = [path: string, pieces: Iterable<string>];

const MESSAGES_AT_ONCE = 50;

const time = (ms: number) => new Date(ms).toISOString();
const lines = (...parts: unknown[]) => parts.filter(Boolean).join('\n\n');

function* markdown<T>(title: string, records: Iterable<T>, textOf: (record: T) => string) {
  yield `# ${title}\n`;
  for (const record of records) yield `\n${withClosedCode(textOf(record))}\n`;
}

function* jsonList(records: Iterable<unknown>) {
  let before = '';
  yield '[';
  for (const record of records) {
    yield `${before}\n${JSON.stringify(record, null, 2)}`;
    before = ',';
  }
  yield '\n]\n';
}

/** A list for people and for programs. */
const both = <T>(path: string, title: string, records: T[], textOf: (record: T) => string): ExportFile[] => [
  [`${path}.md`, markdown(title, records, textOf)],
  [`${path}.json`, jsonList(records)],
];

const single = (path: string, text: string, record: unknown): ExportFile[] => [
  [`${path}.md`, [`${text}\n`]],
  [`${path}.json`, [`${JSON.stringify(record, null, 2)}\n`]],
];

function* wholeTranscript(db: Database, agent: AgentRow) {
  for (let after = 0; ; ) {
    const entries = entriesOf(db, agent, after, MESSAGES_AT_ONCE);
    if (entries.length === 0) return;
    yield* entries.filter(isShown);
    after = entries.at(-1)!.ts;
  }
}

function entryText({ cycle, ts, role, content, toolName }: SwarmAgentMessage): string {
  const fence = '`'.repeat((content.match(/`+/g) ?? []).reduce((most, run) => Math.max(most, run.length + 1), 3));
  const heading =
    role === 'user' ? `## Cycle ${cycle}: the prompt` : `### ${toolName ?? (role === 'error' ? 'Error' : 'Reply')}`;
  return lines(`${heading} (${time(ts)})`, role === 'assistant' ? content : `${fence}\n${content}\n${fence}`);
}

const postEntry = (post: SwarmPost) =>
  lines(
    `## ${post.id}: ${post.kind} in #${post.channel} by ${authorOf(post)} (${time(post.createdAt)})`,
    post.bodyMd,
    post.refs.length > 0 && `Refs: ${post.refs.join(', ')}`,
  );

function mission(db: Database, row: SwarmRow): ExportFile[] {
  const swarm = swarmRecord(db, row.id);
  const facts = [
    `Status: ${swarm.status}${swarm.stopReason ? ` (${swarm.stopReason})` : ''}`,
    `Created ${time(row.created_at)}${swarm.creatorName ? ` by ${swarm.creatorName}` : ''}`,
    `Spent: ${dollars(swarm.spentUsd)} of ${dollars(swarm.budgetUsd)} in ${swarm.cyclesDone} cycles`,
    row.repo_url && `Repository: ${row.repo_url} (${row.starting_ref})`,
    row.pr_url && `Pull request: ${row.pr_url}`,
  ].flatMap((fact) => (fact ? `- ${fact}` : []));
  const text = lines(
    `# ${swarm.title}`,
    facts.join('\n'),
    `## Goal\n\n${swarm.goal}`,
    row.conclusion && `## Conclusion\n\n${row.conclusion}`,
  );
  return single('mission', text, {
    ...swarm,
    startingRef: row.starting_ref,
    prUrl: row.pr_url,
    conclusion: row.conclusion,
  });
}

function hypotheses(db: Database, id: string): ExportFile[] {
  const handle = handlesOf(db, id);
  const [critiques, matches] = [critiquesOf(db, id), matchesOf(db, id)];
  const records = byElo(hypothesesOf(db, id)).map((hypothesis) => ({
    hypothesis,
    critiques: critiques.filter(({ hypothesisId }) => hypothesisId === hypothesis.id),
    matchesWon: matches.filter(({ winnerId }) => winnerId === hypothesis.id),
  }));
  return both('hypotheses', 'Hypotheses', records, ({ hypothesis, critiques, matchesWon }) =>
    lines(
      `## ${hypothesisLine(hypothesis)}`,
      `By ${handle(hypothesis.authorAgentId)}`,
      hypothesis.claimMd,
      hypothesis.evidenceMd && `### Evidence\n\n${hypothesis.evidenceMd}`,
      ...critiques.map(
        (each) =>
          `### Critique by ${handle(each.authorAgentId)}: ${each.verdict}, ${each.score} of 10\n\n${each.bodyMd}`,
      ),
      ...matchesWon.map(({ loserId, reasonMd }) => `### Won against ${loserId}\n\n${reasonMd}`),
    ),
  );
}

function* records(db: Database, swarm: SwarmRow): Generator<ExportFile> {
  const { id } = swarm;
  yield* mission(db, swarm);
  const agents = agentsOf(db, id);
  const team = agentRecords(db, swarmRecord(db, id)).map((agent, at) => ({ ...agent, notesMd: agents[at]!.notes_md }));
  yield* both('agents', 'Agents', team, ({ label, role, status, backend, cycles, spentUsd, brief, notesMd }) =>
    lines(
      `## @${label}`,
      `${role}, ${status}, on ${backend}; ${cycles} cycles, ${dollars(spentUsd)}`,
      brief,
      notesMd && `### Notes\n\n${notesMd}`,
    ),
  );
  const posts = postsOf(db, id).reverse();
  yield* both('board', 'Board', posts, postEntry);
  const questions = posts.filter(
    ({ channel, kind }) => channel === 'questions' || kind === 'question' || kind === 'answer',
  );
  yield* both('questions', 'Questions', questions, postEntry);
  const [tasks, lineOf] = [tasksOf(db, id), taskLines(db, swarm)];
  yield [
    'tasks.md',
    markdown('Tasks', tasks, (task) =>
      lines(`## ${lineOf(task)}`, task.spec, task.result_md && `### Result\n\n${task.result_md}`),
    ),
  ];
  yield ['tasks.json', jsonList(tasks.map(taskRecord))];
  yield* hypotheses(db, id);
  const ledger = ledgerOf(db, id);
  yield* single('ledger', `# Ledger\n\n${ledgerText(ledger)}`, ledger);
  const handle = handlesOf(db, id);
  yield* both(
    'activity',
    'Activity',
    eventsOf(db, id).reverse(),
    ({ createdAt, kind, agentId, message }) =>
      `- ${time(createdAt)} ${kind}${agentId ? ` (${handle(agentId)})` : ''}: ${message}`,
  );
  const nameOf = zipNamer();
  for (const agent of agents) {
    const path = `transcripts/${nameOf(agent.label)}`;
    yield [`${path}.md`, markdown(`@${agent.label}`, wholeTranscript(db, agent), entryText)];
    yield [`${path}.json`, jsonList(wholeTranscript(db, agent))];
  }
}

export function* exportFiles(db: Database, swarm: SwarmRow, scope: SwarmExportScope): Generator<ExportFile> {
  if (scope === 'full') yield* records(db, swarm);
  const nameOf = zipNamer();
  // The report keeps its name whatever the others are called.
  const artifacts = artifactsOf(db, swarm.id).sort((a, b) => +(b.kind === 'report') - +(a.kind === 'report'));
  for (const { id, name } of artifacts)
    yield [`${scope === 'full' ? 'artifacts/' : ''}${nameOf(name)}`, [artifactContent(db, id)]];
}
