/*
 * Checks over HTTP who can see, change and delete a skill, by its visibility and by the person's
 * tie to the team. The tests share one server, one admin and one team, set up once, and each makes
 * its own skills. A person's right is read off the list, and the other endpoints are then held to
 * it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Skill } from '../../common/skills';
import { startTestServer, type TestPerson, type TestServer } from '../testing/server';

let server: TestServer;
let admin: TestPerson;
let org: string;

beforeAll(async () => {
  server = await startTestServer();
  admin = await server.person('Admin');
  org = (await admin.call('POST', '/orgs', { name: 'Team' })).body.org.id;
});
afterAll(() => server.close());

async function join(name: string): Promise<TestPerson> {
  const person = await server.person(name);
  const { code } = (await admin.call('POST', `/orgs/${org}/invites`, {})).body.invite;
  await person.call('POST', `/orgs/invites/${code}/join`);
  return person;
}
/**
 * Expecting success here stops a test whose removal failed, instead of letting it go on to check
 * the rights of someone who is still a member.
 */
const remove = async ({ id }: TestPerson) =>
  expect((await admin.call('DELETE', `/orgs/${org}/members/${id}`)).status).toBeLessThan(300);

const input = (visibility: string) => ({ name: 'Rules', visibility, files: [{ path: 'SKILL.md', content: 'x' }] });
const create = async (person: TestPerson, visibility: string, where = org): Promise<string> =>
  (await person.call('POST', `/skills?org=${where}`, input(visibility))).body.skill.id;
/**
 * Sends the whole skill again, visibility included, so a mere check of rights has to pass the
 * visibility that the skill already has.
 */
const save = (person: TestPerson, id: string, where: string, visibility: string) =>
  person.call('PATCH', `/skills/${id}?org=${where}`, input(visibility));

/** What a person can do with a skill; list, read, save and delete must agree on it. */
async function rightOf(person: TestPerson, where: string, id: string, visibility: string) {
  const listed = (await person.call('GET', `/skills?org=${where}`)).body.skills.find((each: Skill) => each.id === id);
  const right = listed ? (listed.canManage ? 'change' : 'read') : 'none';
  const path = `/skills/${id}?org=${where}`;
  // Someone who can read but not manage gets 403; someone who can't see the skill gets 404, the
  // same as for an id that doesn't exist.
  const status = { change: 200, read: 403, none: 404 }[right];
  expect((await person.call('GET', path)).status).toBe(listed ? 200 : 404);
  expect((await save(person, id, where, visibility)).status).toBe(status);
  // Deleting is tried only where it must fail, so that the skill is still there for the next
  // person's check.
  if (right !== 'change') expect((await person.call('DELETE', path)).status).toBe(status);
  return right;
}

test.each([
  [
    'private',
    { owner: 'change', admin: 'none', member: 'none', stranger: 'none', removed: 'change', adminAfter: 'none' },
  ],
  [
    'workspace',
    { owner: 'change', admin: 'change', member: 'read', stranger: 'none', removed: 'none', adminAfter: 'change' },
  ],
  [
    'public',
    { owner: 'change', admin: 'change', member: 'read', stranger: 'read', removed: 'read', adminAfter: 'change' },
  ],
])('who reads and changes a %s skill of a team', async (visibility, expected) => {
  const owner = await join(`Owner ${visibility}`);
  const id = await create(owner, visibility);
  // These four are awaited before the owner is removed, as the same skill is checked again
  // afterwards.
  const before = {
    owner: await rightOf(owner, org, id, visibility),
    admin: await rightOf(admin, org, id, visibility),
    member: await rightOf(await join(`Member ${visibility}`), org, id, visibility),
    stranger: await rightOf(await server.person(`Stranger ${visibility}`), 'personal', id, visibility),
  };
  await remove(owner);
  // Asked from `personal`, since the owner has no place in the team any more. A private skill is
  // still theirs to change, while one shared with the team is out of their sight.
  const removed = await rightOf(owner, 'personal', id, visibility);
  expect({ ...before, removed, adminAfter: await rightOf(admin, org, id, visibility) }).toEqual(expected);
});

test('a private skill leaves with its owner, also when they then publish it', async () => {
  const owner = await join('Leaver');
  const id = await create(owner, 'private');
  await remove(owner);
  expect((await save(owner, id, 'personal', 'public')).body.skill.canManage).toBe(true);
  // The admin gets `read`, as any stranger would for a public skill, and not the `change` that a
  // public skill of the team would give.
  expect(await rightOf(admin, org, id, 'public')).toBe('read');
});

test('an admin can’t hand a team’s skill to an author who has left by making it private', async () => {
  const owner = await join('Author');
  const id = await create(owner, 'workspace');
  await remove(owner);
  expect((await save(admin, id, org, 'private')).body.error).toMatch(/Only its author/);
  // The refused save left the skill shared with the team. The `private` passed here does no harm,
  // because the save inside `rightOf` has to end in 404.
  expect(await rightOf(owner, 'personal', id, 'private')).toBe('none');
});

test('only a save in its own team shares a skill with that team', async () => {
  const other = (await admin.call('POST', '/orgs', { name: 'Other' })).body.org.id;
  // The admin owns both skills, so the refusals below come from where a save is sent and not from
  // a missing right.
  const [ofTeam, personal] = [await create(admin, 'private'), await create(admin, 'private', 'personal')];
  for (const [id, where, sentence] of [
    [ofTeam, other, /another workspace/],
    [ofTeam, 'personal', /another workspace/],
    [personal, org, /another workspace/],
    [personal, 'personal', /Nobody shares your personal/],
  ] as const) {
    expect((await save(admin, id, where, 'workspace')).body.error).toMatch(sentence);
  }
  // Has to come after the loop, which needs the skill still private, and before the last save,
  // which needs it shared.
  expect((await save(admin, ofTeam, org, 'workspace')).status).toBe(200);
  // Once it is on, a save from elsewhere leaves it on.
  expect((await save(admin, ofTeam, other, 'workspace')).status).toBe(200);
});
