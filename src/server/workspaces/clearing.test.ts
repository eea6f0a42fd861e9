/*
 * Runs a real test server and checks how deleted workspaces and swarms disappear: access ends with
 * the request, while messages and files go in a background sweep. Each test fills the tables
 * directly with far more rows than one turn removes, so that the state in between can be seen. The
 * order matters: what should still be there is checked before polling for its end. Restarts in
 * between show that the work left to do is kept in the database.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestServer, type TestPerson, type TestServer } from '../testing/server';

let server: TestServer;
let owner: TestPerson;
beforeEach(async () => {
  server = await startTestServer();
  owner = await server.person('Owner');
});
afterEach(() => server.close());

/**
 * The sweep takes 20 messages a turn, so these need 1,000 turns. With few of them, the checks that
 * some are still there could come too late.
 */
const MESSAGES = 20_000;

function addMessages(room: string): void {
  // Counts i from 1 to MESSAGES inside SQLite, which gives ids such as “<room>-1” with i as the
  // time, too.
  server.ctx.db
    .prepare(
      `WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${MESSAGES})
       INSERT INTO messages (id, room_id, ts, streaming, body) SELECT ? || i, ?, i, 0, '{}' FROM n`,
    )
    .run(`${room}-`, room);
}

/** A team's session with years of messages, and a file. */
async function fullTeam(): Promise<{ team: string; room: string; file: string }> {
  const team = (await owner.call('POST', '/orgs', { name: 'Team' })).body.org.id;
  const room = (await owner.call('POST', '/rooms', { orgId: team, name: 'Long' })).body.id;
  addMessages(room);
  // The sweep finds files by the room's id as the folder name, so no row has to mention this one.
  const folder = join(server.ctx.config.dataDir, 'files', room);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'file_1'), 'words');
  return { team, room, file: join(folder, 'file_1') };
}

const messagesIn = (room: string) =>
  server.ctx.db.prepare<[string], number>('SELECT count(*) FROM messages WHERE room_id = ?').pluck().get(room);

test('a deleted workspace is gone at once, and its history goes bit by bit, also after a restart', async () => {
  // Both are called “Team”; the second shows that the sweep keeps to the rows and files of the
  // deleted one.
  const [gone, kept] = [await fullTeam(), await fullTeam()];
  expect((await owner.call('DELETE', `/orgs/${gone.team}`, { confirm: 'Team' })).status).toBe(204);
  expect((await owner.call('GET', `/rooms/${gone.room}`)).status).toBe(404);
  expect(messagesIn(gone.room)).toBeGreaterThan(0);
  await server.restart();
  expect(messagesIn(gone.room)).toBeGreaterThan(0);
  await expect.poll(() => messagesIn(gone.room)).toBe(0);
  await expect.poll(() => existsSync(gone.file)).toBe(false);
  expect([messagesIn(kept.room), existsSync(kept.file)]).toEqual([MESSAGES, true]);

  // While the first one's space is still given back.
  expect((await owner.call('DELETE', `/orgs/${kept.team}`, { confirm: 'Team' })).status).toBe(204);
  // clearLeftovers returns at once while a sweep is running, so the running one has to pick up
  // this workspace as well.
  await expect.poll(() => messagesIn(kept.room)).toBe(0);
});

test('so does what the agents of a deleted swarm have said', async () => {
  const orgId = (await owner.call('POST', '/orgs', { name: 'Team' })).body.org.id;
  const swarm = { orgId, goal: 'Why is the checkout slow?', autoStart: false };
  const { id } = (await owner.call('POST', '/swarms', swarm)).body.swarm;
  // Messages hang on the swarm's id in room_id, just as they do for a room.
  addMessages(id);
  expect((await owner.call('DELETE', `/swarms/${id}`)).status).toBe(204);
  expect(messagesIn(id)).toBeGreaterThan(0);
  await expect.poll(() => messagesIn(id)).toBe(0);
});

test('a server that was killed right after a workspace had ended removes it when it starts', async () => {
  const { team, room } = await fullTeam();
  const { db } = server.ctx;
  // The person ids 1 to 5000 below belong to nobody, which foreign keys would refuse.
  db.pragma('foreign_keys = OFF');
  db.prepare(
    `WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 5000)
     INSERT INTO room_members (room_id, person_id, role, invited, joined_at) SELECT ?, i, 'editor', 1, 0 FROM n`,
  ).run(room);
  // The mark that endWorkspace commits before the removal. Written by hand, it leaves the database
  // as a kill between the two would.
  db.prepare("INSERT INTO leftovers (place, field, value) VALUES ('orgs', 'id', ?)").run(team);
  await server.restart();
  // Not even rows that lead nowhere are left for those who look for theirs at the start.
  expect(server.ctx.db.prepare('SELECT * FROM room_members WHERE room_id = ?').all(room)).toEqual([]);
  expect((await owner.call('GET', `/rooms/${room}`)).status).toBe(404);
  expect((await owner.call('GET', '/orgs')).body.orgs).toHaveLength(1);
});
