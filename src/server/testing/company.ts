import { vi } from 'vitest';
import type { IssueStatus } from '../../common/issues';
import { insertIssue, updateIssue } from '../issues/issue';
import { wakeLearning } from '../memory/learning/learn';
import { nextBatch } from '../memory/learning/lesson';
import { startAskWorld } from './ask';
import { editOf } from './memory';
import { enter, NEW_AGENT, type TestWindow } from './room';
import type { TestPerson } from './server';

const LINE = /^(\d\d-\d\d \d\d:\d\d) ([#@+!])(\S+) (\w+): (.+)$/;

/**
 * A team that has worked for some weeks. Each line of `story` is one thing that happened in the year before `now`: its
 * time in UTC, what it was, who did it, and its words.
 *
 * - `#Room`: a post in the room's space
 * - `@Room`: a run of the room's agent, "request => reply"
 * - `+kind`: a memory of the team, "title: text"; `+kind/user` is the person's own
 * - `!status`: an issue, "title: description => writeup"; `!status/05-04` says when it came to that
 *
 * Rooms that begin with "Private" are private. The first of `names` owns the workspace.
 */
export async function startCompany(names: string[], story: string, now: number) {
  const lines = story.trim().split('\n');
  function timeOf(text: string): number {
    const [year, rest] = [new Date(now).getUTCFullYear(), text.replace(' ', 'T')];
    const time = Date.parse(`${year}-${rest}:00Z`);
    return time > now ? Date.parse(`${year - 1}-${rest}:00Z`) : time;
  }
  // A machine that is silent for days counts as gone, so everybody comes last and the clock goes back from there.
  vi.setSystemTime(now);
  const world = await startAskWorld();
  const { server, orgId, owner, member } = world;
  const people = new Map<string, TestPerson>();
  const { code } = (await owner.call('POST', `/orgs/${orgId}/invites`, {})).body.invite;
  for (const [index, name] of names.entries()) {
    const person = [owner, member][index] ?? (await server.person(name));
    if (index < 2) await person.call('PATCH', '/auth/profile', { name });
    else await person.call('POST', `/orgs/invites/${code}/join`);
    people.set(name, { ...person, name });
  }
  // So that what they write down holds at once.
  server.ctx.db.prepare("UPDATE members SET role = 'admin' WHERE org_id = ? AND role = 'member'").run(orgId);

  const windows = new Map<string, Promise<TestWindow>>();
  const rooms = new Map<string, Awaited<ReturnType<typeof world.openRoom>>>();
  async function roomOf(name: string) {
    const room = rooms.get(name) ?? (await world.openRoom(name, name.startsWith('Private') ? 'private' : 'team'));
    rooms.set(name, room);
    return room;
  }
  async function windowOf(room: string, who: string) {
    const { id, host } = await roomOf(room);
    if (who === names[0]) return host;
    const key = `${room} ${who}`;
    if (!windows.has(key)) windows.set(key, enter(people.get(who)!, id));
    return windows.get(key)!;
  }

  let issues = 0;
  /** What was said before that time is learned at that time. */
  async function goTo(time: number): Promise<void> {
    vi.setSystemTime(time);
    wakeLearning(server.ctx)();
    // A lesson whose time has come still waits where its batch goes on.
    await vi.waitUntil(() => (nextBatch(server.ctx)?.due_at ?? Infinity) > time);
  }
  for (const line of lines) {
    const [, when, sign, what, who, words] = LINE.exec(line) ?? [];
    if (!when || !people.has(who!)) throw new Error(`Not a line of a story: ${line}`);
    await goTo(timeOf(when));
    const [text, result] = words!.split(' => ') as [string, string?];
    const [, title, body = ''] = /^(.+?): (.+)$/.exec(text) ?? [text, text];
    if (sign === '#') await (await roomOf(what!)).post(text, {}, await windowOf(what!, who!));
    else if (sign === '@') {
      const run = await (await roomOf(what!)).begin(text, {}, await windowOf(what!, who!));
      if (result) {
        world.machine.say(run.run, editOf('src/app.ts'));
        await run.end(result);
      }
    } else if (sign === '+') {
      const [kind, scope = 'shared'] = what!.split('/');
      await world.remember(title!, body, { kind, scope }, people.get(who!));
    } else {
      const [status, day] = what!.split('/');
      const id = `iss_${++issues}`;
      insertIssue(server.ctx.db, {
        id,
        title: title!,
        description: body,
        org_id: orgId,
        creator_id: people.get(who!)!.id,
        repo_url: 'https://github.com/team/project',
        starting_ref: 'main',
        machine_id: null,
        priority: 'medium',
        backend: NEW_AGENT.backend as 'claude-code',
        model_id: 'auto',
        pickup_delay_ms: null,
      });
      if (day) vi.setSystemTime(timeOf(`${day} 15:00`));
      const isOver = ['done', 'in_review', 'failed', 'cancelled'].includes(status!);
      updateIssue(server.ctx.db, id, {
        status: status as IssueStatus,
        ...(isOver && { finished_at: Date.now() }),
        ...(result && { writeup_md: result }),
      });
    }
  }
  await goTo(now);
  return { ...world, people, rooms };
}
