import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { Reply } from '../../../test/stub-github';
import type { Issue } from '../../common/issues';
import { returnPatience } from '../machines/link';
import { type DeliveryWorld, startDeliveryWorld } from '../testing/deliveries';
import { diceOf } from '../testing/dice';
import { startTestMachine, type TestMachine } from '../testing/machine';
import { type JobRow, openJobsOf } from './job';
import { jobPatience } from './wake';

const MOVES = 40;

let world: DeliveryWorld;
let desk: TestMachine | null;
beforeAll(async () => {
  world = await startDeliveryWorld();
  desk = world.desk;
  // Each run finishes a file of its own, and names it.
  world.home.program(
    'claude',
    `[ "$1" = auth ] && exit
file=work-$(date +%s%N); sleep 0.2; echo x > $file
while [ -e '${hold()}' ]; do sleep 0.05; done
echo '{"type":"result","subtype":"success","is_error":false,"result":"'$file'"}'`,
  );
});
afterAll(async () => {
  await desk?.stop();
  await world.close();
});

/** While this file is there, agents work on. */
const hold = () => join(world.home.path, 'hold');

const impatient = () => {
  returnPatience(world.server.ctx).ms = 0;
  jobPatience(world.server.ctx).retryMs = 10;
};

const count = (sql: string) => world.server.ctx.db.prepare<[], number>(`SELECT count(*) FROM ${sql}`).pluck().get()!;
const until = ({ id }: Issue, step: JobRow['step']) =>
  vi.waitUntil(() => openJobsOf(world.server.ctx.db, id).some((job) => job.step === step));
const isAtWork = () => count("jobs WHERE ended_at IS NULL AND step IN ('preparing', 'running')") > 0;
const isUnderWay = () => count('jobs WHERE ended_at IS NULL') > 0;

test('whatever goes away, and whatever people press: all that agents have finished is on GitHub, or its folder is named once', {
  timeout: 600_000,
}, async () => {
  const { github, owner, member, orgId, server } = world;
  const { pick, chance, below } = diceOf(65);
  impatient();
  writeFileSync(hold(), '');
  const repositories = Array.from({ length: 4 }, world.repository);
  const issues: Issue[] = [];
  for (const [at, repository] of repositories.entries()) {
    issues.push(await world.file(repository, { machineId: at % 2 ? world.desk.id : null }, at === 0 ? member : owner));
  }
  const cutGithub = () => github.route('GET /repos/team/*rest', () => new Reply(503, ''));
  let reconnect: (() => void) | null = null;
  const connectGithub = () => {
    reconnect?.();
    reconnect = null;
  };
  const openDesk = async () => {
    desk ??= await startTestMachine(server, owner);
  };
  // What one has finished on the desk, and can't be delivered yet, is left there.
  const [left] = issues.filter(({ machineId }) => machineId);
  await until(left!, 'running');
  reconnect = cutGithub();
  rmSync(hold());
  await until(left!, 'delivering');
  await world.act(left!, 'cancel');
  await owner.call('PATCH', `/issues/${left!.id}`, { machineId: '' });
  await world.act(left!, 'retry', { pickupDelayMs: 0 });

  const others = issues.filter((issue) => issue !== left);
  const moves: (() => unknown)[] = [
    async () => {
      if (desk) await desk.stop().then(() => (desk = null));
      else await openDesk();
    },
    () => {
      if (reconnect) connectGithub();
      else reconnect = cutGithub();
    },
    () => world.act(pick(others), 'cancel'),
    () => world.act(pick(others), 'retry', { pickupDelayMs: 0 }),
    () => world.act(pick(others), 'run-now'),
    () => owner.call('PATCH', `/issues/${pick(others).id}`, { machineId: pick([world.desk.id, '']) }),
  ];
  for (let move = 0; move < MOVES; move++) {
    if (move === 15) await owner.call('DELETE', `/orgs/${orgId}/members/${member.id}`);
    else if (move === 20) await server.restart().then(impatient);
    else if (move > 25 && chance(20)) await world.act(pick(others), 'pull/merge', { method: 'squash' });
    else await moves[below(moves.length)]!();
    const ended = count('runs WHERE ended_at IS NOT NULL');
    if (chance(60))
      await vi.waitUntil(() => !isAtWork() || !desk || reconnect || count('runs WHERE ended_at IS NOT NULL') > ended);
  }

  connectGithub();
  await openDesk();
  await vi.waitUntil(() => !isUnderWay());
  for (const issue of issues) await world.act(issue, 'retry', { pickupDelayMs: 0 });
  await vi.waitUntil(() => !isUnderWay());
  // Folders on the server are pushed and removed in their own time.
  await vi.waitUntil(() => count('job_places WHERE agent_id = id AND is_hosted = 1') === 0);

  for (const [at, issue] of issues.entries()) {
    const { events } = await world.read(issue);
    const named = events!.flatMap(({ kind, message }) => (kind === 'folder_stays' ? message! : []));
    expect(new Set(named).size).toBe(named.length);
    const folders = named.map((message) => /, in (\/\S+) on the branch/.exec(message)![1]!);
    const branches = world.branchesOf(repositories[at]!);
    const pushed = new Set(branches.flatMap((branch) => Object.keys(world.filesOn(repositories[at]!, branch))));
    const finished = server.ctx.db
      .prepare<[string], string>(
        `SELECT body ->> '$.content' FROM messages WHERE run_id IN (SELECT id FROM runs WHERE room_id = ? AND state = 'done')`,
      )
      .pluck()
      .all(issue.id);
    const lost = finished.filter(
      (file) => !pushed.has(file) && !folders.some((folder) => existsSync(join(folder, file))),
    );
    expect({ lost, finished: finished.length > 0 }).toEqual({ lost: [], finished: true });
  }
});
