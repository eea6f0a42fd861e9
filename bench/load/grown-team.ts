/*
 * Builds a data directory that looks like years of a team's work. It starts the server on a fresh
 * directory, plays one session and one automation run through the API, and stops the server. Then
 * it works on the SQLite store directly, where the rows that the real work left are copied, aged
 * and dealt out over people and workspaces. That order matters, for only what the server has
 * stored by then can be copied.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createPerson } from '../../src/server/accounts/people';
import { issueToken } from '../../src/server/accounts/tokens';
import { type Database, openDatabase } from '../../src/server/core/database';
import { insertIssue, updateIssue } from '../../src/server/issues/issue';
import { indexCopies, madeUp, multiply, recordOf } from './multiply';
import { type Client, call, openSession, playMachine, playRun } from './played-session';
import { startServerProcess } from './server-process';

/**
 * People, workspaces and runs are really made, while sessions, issues and automationRuns count the
 * copies that come on top of the one real record. It takes at least one workspace and two people,
 * the owner and the member.
 */
export interface Size {
  people: number;
  workspaces: number;
  sessions: number;
  /** Of each session. */
  runs: number;
  memories: number;
  /** In characters, of each of a run's tool calls. */
  output: number;
  issues: number;
  automationRuns: number;
}

const ISSUE = 'issue_of_the_export_that_lacks';
const YEAR_MS = 365 * 86_400_000;

/**
 * Gives work a connection of its own and closes it even when work throws. Work must be
 * synchronous, as the transaction commits as soon as it returns.
 */
function withStore<T>(dataDir: string, work: (db: Database) => T): T {
  const db = openDatabase(join(dataDir, 'server.db'));
  try {
    db.pragma('foreign_keys = OFF');
    db.pragma('synchronous = OFF');
    db.function('drop_list_part', () => null);
    return db.transaction(() => work(db)).immediate();
  } finally {
    db.close();
  }
}

export type GrownTeam = Awaited<ReturnType<typeof growTeam>>;

/** The data of a team that has worked for years: a few things really done, and copies of all that they left. */
export async function growTeam(size: Size) {
  const dataDir = mkdtempSync(join(tmpdir(), 'nuvra-years-'));
  const server = await startServerProcess(dataDir);
  const { url } = server;
  const people = withStore(dataDir, (db) =>
    Array.from({ length: size.people }, (_, n): Client => {
      const name = `Person${n} Of The Team`;
      const { id } = createPerson(db, { email: `person${n}@example.com`, name, password: 'none' })!;
      return { id, name, token: issueToken(db, id) };
    }),
  );
  const [owner, member] = people as [Client, Client];
  const orgIds: string[] = [];
  for (let n = 0; n < size.workspaces; n++) {
    const orgId: string = (await call(owner, url, 'POST', '/orgs', { name: `Team ${n}` })).org.id;
    withStore(dataDir, (db) => {
      const join = db.prepare("INSERT INTO members (org_id, person_id, role, joined_at) VALUES (?, ?, 'member', 0)");
      for (const person of people.slice(1)) join.run(orgId, person.id);
    });
    await call(owner, url, 'PATCH', `/brain/${orgId}/settings`, { spaceCapture: true });
    orgIds.push(orgId);
  }
  const orgId = orgIds[0]!;

  const machine = await playMachine(member, url, 'laptop');
  const session = await openSession(member, url, orgId, machine, 'Payouts are late');
  for (const person of people.slice(2, 5)) await call(person, url, 'POST', `/rooms/${session.id}/open`);
  for (let n = 0; n < size.runs; n++) {
    // The repeated line has 25 characters, so an output of 1000 gives 40 of them. In the copies,
    // multiply puts words in place of the madeUp marks.
    const texts = {
      request: `Please look why ${madeUp(6, n)} is slow in the report of ${madeUp(4, n)}.`,
      output: `${madeUp(20, n)}\n${'  return value ?? other;\n'.repeat(size.output / 25)}`,
      reply: `The reason was ${madeUp(20, n)}. We now use ${madeUp(12, n)} for it, and the tests pass.`,
    };
    await playRun(session, machine, texts, n);
    session.socket.emit('space-message', `We have decided to ship ${madeUp(8, n)} on Tuesday.`, { space: {} });
  }
  const agent = { orgId, backend: 'claude-code', modelId: 'auto', machineId: machine.id };
  const { automation } = await call(member, url, 'POST', '/automations', {
    ...agent,
    prompt: 'Read the errors of the night and say what is new.',
    mode: 'auto',
    triggers: [{ kind: 'schedule', enabled: true, rrule: 'FREQ=DAILY', timezone: 'UTC' }],
    actions: [],
  });
  const automationRun = (await call(member, url, 'POST', `/automations/${automation.id}/run`, {})).runs[0];
  const run = await machine.nextRun();
  const text = `Nothing is new but ${madeUp(30)}.`;
  machine.say(run, { kind: 'assistant_final', text }, { kind: 'done', result: text });
  // Since say only emits, the end is awaited here: the run has to be stored as completed before
  // the server stops.
  for (;;) {
    const { runs } = await call(member, url, 'GET', `/automations/${automation.id}`);
    if (runs[0].status === 'completed') break;
    await new Promise((done) => setTimeout(done, 50));
  }
  machine.socket.disconnect();
  session.socket.disconnect();
  await server.stop();

  // With 40 people, copy 38 puts persons 38, 39, 0, 1 and 2 in the places of the first five. From
  // five people on, no two places of a copy fall to the same person.
  const person = (offset: number) => (copy: number) => people[(copy + offset) % size.people]!.id;
  const common = {
    spanMs: 3 * YEAR_MS,
    swaps: {
      ...Object.fromEntries(people.slice(0, 5).map(({ id }, n) => [id, person(n)])),
      [orgId]: (copy: number) => orgIds[copy % size.workspaces]!,
    },
  };
  withStore(dataDir, (db) => {
    insertIssue(db, {
      id: ISSUE,
      title: `The export lacks ${madeUp(5)}`,
      description: madeUp(60),
      org_id: orgId,
      creator_id: member.id,
      repo_url: 'https://github.com/team/payments',
      starting_ref: 'main',
      machine_id: null,
      priority: 'medium',
      backend: 'claude-code',
      model_id: 'auto',
      pickup_delay_ms: null,
    });
    updateIssue(db, ISSUE, { status: 'done', finished_at: Date.now(), writeup_md: madeUp(80) });
    const [sessions, runs, issues] = [session.id, automationRun.id, ISSUE].map((id) => recordOf(db, id));
    const learned = sessions!.rows.memories?.length ?? 1;
    const share = size.memories / (size.sessions * learned);
    // If 1000 sessions with 4 learned memories each are to give 2000, the share is 0.5 and the
    // first 2 rows are kept. The set holds the row objects themselves, which multiply hands back
    // to has.
    const kept = new Set(sessions!.rows.memories?.slice(0, Math.round(learned * share)));
    multiply(db, sessions!, {
      ...common,
      count: size.sessions,
      has: (table, row) => table !== 'memory_lessons' && (table !== 'memories' || kept.has(row)),
    });
    // The empty swaps follow common and replace its own, so these copies are not dealt out over
    // people and workspaces.
    multiply(db, runs!, { ...common, swaps: {}, count: size.automationRuns });
    multiply(db, issues!, { ...common, count: size.issues, has: (table) => table === 'issues' });
    // As people and the server have done in those years.
    db.prepare("UPDATE rooms SET status = 'archived' WHERE active_at < ?").run(Date.now() - YEAR_MS);
    db.prepare('DELETE FROM notices WHERE created_at < ?').run(Date.now() - YEAR_MS / 13);
    // Has to follow the copying: multiply leaves the index tables out, and this finds the rows
    // without an entry.
    indexCopies(db);
  });
  return {
    dataDir,
    people,
    orgIds,
    session: { id: session.id, agentId: session.agentId },
    machineId: machine.id,
    automationId: automation.id as string,
    issueId: ISSUE,
  };
}
