import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startStubModel } from '../../../test/agent-tools';
import { DAY_MS } from '../../common/durations';
import { skillSentence } from '../../common/skill-sentence';
import { type AutomationWorld, startAutomationWorld } from '../testing/automations';
import { connectApp } from '../testing/integrations';
import { modelsAt } from '../testing/model';
import type { TestPerson } from '../testing/server';

let world: AutomationWorld;
beforeEach(async () => {
  world = await startAutomationWorld();
});
afterEach(() => world.close());

const patch = (person: TestPerson, { id }: { id: string }, body: object) =>
  person.call('PATCH', `/automations/${id}`, body);
const upload = async (person: TestPerson, megabytes = 0) => {
  const data = `data:;base64,${Buffer.alloc(megabytes * 1024 * 1024).toString('base64')}`;
  return (await person.call('POST', '/automations/uploads', { name: 'a.bin', mime: '', data })).body;
};
const naming = (...uploads: { attachment: { id: string } }[]) =>
  uploads.map(({ attachment }) => `Attached file "a.bin" (id ${attachment.id}, text/plain).`).join('\n\n');
const fetchAs = async (person: TestPerson, url: string) =>
  (await fetch(world.server.url + url, { headers: { Authorization: `Bearer ${person.token}` } })).status;

test('bad input gets one sentence, and nothing is stored', async () => {
  const { owner, member, orgId } = world;
  const schedule = (rrule: string, timezone = 'UTC') => ({ triggers: [{ kind: 'schedule', rrule, timezone }] });
  const github = await connectApp(member, orgId, world.tracker.url, { provider: 'github' });
  const event = (triggerConfig: object, connectionId = github.id) => ({
    triggers: [{ kind: 'composio_event', connectionId, triggerSlug: 'GITHUB_COMMIT_EVENT', triggerConfig }],
  });
  const hidden = await world.seat({ visibility: 'private' });
  const large = [await upload(member, 10), await upload(member, 10), await upload(member, 1)];
  const cases: [object, RegExp][] = [
    [{ prompt: ' ' }, /^Write what/],
    [{ mode: 'wild' }, /mode is unknown/],
    [schedule(''), /says how often/],
    [schedule('every day'), /can’t be part/],
    [schedule('FREQ=DAILY;BYHOUR=25'), /“BYHOUR=25”/],
    [schedule('FREQ=DAILY;BYHOURS=9'), /“BYHOURS=9”/],
    [schedule('FREQ=DAILY;COUNT=1001'), /“COUNT=1001”/],
    [schedule('FREQ=DAILY\nEXDATE:20270101'), /one line/],
    [schedule('FREQ=SECONDLY'), /by seconds/],
    [schedule('FREQ=YEARLY;BYMONTH=2;BYMONTHDAY=30'), /never comes/],
    [schedule('FREQ=MONTHLY;BYDAY=1MO;BYMONTHDAY=20'), /never comes/],
    [schedule('FREQ=DAILY;UNTIL=20010101'), /never comes/],
    [schedule('FREQ=DAILY', 'Mars/Olympus'), /no time zone/],
    [event({ owner: 'team' }), /needs the setting “Repository”/],
    [event({ owner: 'team', repo: '../../user' }), /one name/],
    [event({}, world.connection.id), /somebody else’s/],
    [{ machineId: 'laptop' }, /allowed to use its machine/],
    [hidden, /isn’t open to you/],
    [{ actions: [{ type: 'space_post', roomId: hidden.roomId }] }, /isn’t open to you/],
    [
      { actions: [{ type: 'notify', recipients: 'selected', memberIds: ['nobody'], channels: ['in_app'] }] },
      /Only members/,
    ],
    [{ prompt: naming(await upload(owner)) }, /somebody else’s/],
    [{ prompt: naming(...large) }, /20 MB/],
  ];
  for (const [more, sentence] of cases) {
    const { status, body } = await member.call('POST', '/automations', world.input({ machineId: null, ...more }));
    expect.soft(body.error, JSON.stringify(more)).toMatch(sentence);
    expect.soft(status).toBeLessThan(500);
  }
  expect((await upload(member, 10.01)).error).toMatch(/10 MB/);
  expect((await member.call('GET', `/automations?orgId=${orgId}`)).body.automations).toEqual([]);
});

test('one without a name is called by its first words, and neither those nor its notice hold a skill’s id', async () => {
  const skill = skillSentence({ id: 'skill_review_changes', name: 'Review changes' });
  const prompt = `${skill}\n\nBegin with the oldest one.`;
  expect((await world.create({ machineId: null, prompt }, world.member)).name).toBe(
    'Use the skill "Review changes". Begin with the',
  );
  expect(await world.notices(world.owner)).toMatchObject([
    { body: 'Use the skill "Review changes". Begin with the oldest one.' },
  ]);
});

test('every member sees it, its managers change it, and its version moves only with its settings', async () => {
  const { owner, admin, member, orgId } = world;
  const automation = await world.create(
    { machineId: null, policy: { maxRunsPerDay: 5000, maxRunMinutes: -1 } },
    member,
  );
  const rule = await world.create({ notificationOnly: true, name: 'Rule' });
  expect(automation).toMatchObject({
    name: 'Go through the new issues',
    enabled: true,
    policy: { maxRunsPerDay: 1000, approvalTtlHours: 24, maxRunMinutes: 1 },
  });
  expect((await world.notices(owner)).map(({ kind }) => kind)).toEqual(['automation_created']);
  expect((await member.call('GET', `/automations?orgId=${orgId}`)).body.automations).toMatchObject([
    { automation: { id: automation.id, prompt: '' } },
  ]);
  expect((await member.call('GET', `/automations/event-notifications?orgId=${orgId}`)).body.rules).toMatchObject([
    { automation: { id: rule.id } },
  ]);

  expect((await world.read(rule, member)).canManage).toBe(false);
  const base = `/automations/${rule.id}`;
  for (const [method, path] of [
    ['PATCH', ''],
    ['DELETE', ''],
    ['POST', '/run'],
    ['POST', '/triggers'],
  ] as const) {
    expect((await member.call(method, base + path, { kind: 'manual' })).status).toBe(403);
  }
  expect((await patch(admin, automation, { prompt: automation.prompt, actions: [] })).body.automation).toEqual(
    automation,
  );
  const renamed = (await patch(admin, automation, { name: 'Triage' })).body.automation;
  expect([renamed.promptVersion, renamed.updatedAt > automation.updatedAt]).toEqual([1, true]);
  expect((await patch(member, automation, { prompt: 'Other' })).body.automation.promptVersion).toBe(2);
});

test('runs act as whoever last said what they do, who must be allowed to use the machine', async () => {
  const { owner, admin } = world;
  expect((await patch(admin, await world.create(), { prompt: 'Read the owner’s mail.' })).body.error).toMatch(
    /its machine/,
  );

  const seat = await world.seat({ controlMode: 'open' });
  const automation = await world.create(seat);
  async function hasOwnersConnection() {
    const runId = await world.run(automation);
    const agent = await world.agentOf(seat.roomId);
    agent.end();
    await world.until(runId, 'completed');
    return 'plove_hub' in agent.run.mcpServers!;
  }
  await patch(admin, automation, { name: 'Renamed' });
  expect(await hasOwnersConnection()).toBe(true);
  expect((await patch(admin, automation, { prompt: 'Read the owner’s mail.' })).body.events[0].message).toBe(
    'Runs now act as Admin.',
  );
  expect(await hasOwnersConnection()).toBe(false);
  const { events } = (await patch(owner, automation, { mode: 'approval' })).body;
  expect(events[0].message).toMatch(/^Runs now act as Owner\. Somebody else wrote the instructions/);
  expect(await hasOwnersConnection()).toBe(false);
  await patch(owner, automation, { prompt: 'Read my mail.' });
  expect(await hasOwnersConnection()).toBe(true);
});

test('when its owner leaves it is paused and its runs end; whoever resumes it owns it', async () => {
  const { owner, admin, member, orgId } = world;
  const seat = await world.seat({ controlMode: 'open' });
  const actions = [{ type: 'notify', recipients: 'owner', channels: ['in_app'], title: 'For the owner' }];
  const automation = await world.create({ ...seat, actions }, member);
  await world.run(automation, member);
  await world.agentOf(seat.roomId);
  await world.run(automation, member);
  for (const name of ['Errors', 'Payouts']) await world.create({ name, notificationOnly: true, actions }, member);
  await owner.call('DELETE', `/orgs/${orgId}/members/${member.id}`);
  expect(await world.read(automation)).toMatchObject({
    automation: { enabled: false },
    runs: [{ status: 'cancelled' }, { status: 'cancelled' }],
  });
  await expect(world.run(automation)).rejects.toThrow(/paused/);
  const told = { title: `${automation.name} is paused`, body: expect.stringMatching(/^Member has left/) };
  // They aren't in the list of automations.
  const rules = { title: '2 alert rules are paused', href: `/integrations?org=${orgId}&tab=notifications` };
  for (const manager of [owner, admin])
    for (const notice of [told, rules])
      expect(await world.notices(manager)).toContainEqual(expect.objectContaining(notice));

  await patch(admin, automation, { enabled: true });
  await world.run(automation);
  (await world.agentOf(seat.roomId)).end();
  await vi.waitUntil(async () => (await world.notices(admin)).some(({ title }) => title === 'For the owner'));
});

test('a run waits for its machine and then goes by the newest settings; the daily limit refuses Run now', async () => {
  const automation = await world.create({ policy: { maxRunsPerDay: 1 } });
  await world.unplug();
  const runId = await world.run(automation);
  await vi.waitUntil(async () => (await world.read(automation)).events[0]!.message?.includes('offline'));
  await expect(world.run(automation)).rejects.toThrow('This automation has reached its limit of 1 run in 24 hours.');
  await patch(world.owner, automation, { prompt: 'Newest words.' });
  await world.pass(DAY_MS);
  expect((await world.agentOf(runId)).run.prompt).toContain('Newest words.');
  await expect(world.run(automation)).rejects.toThrow('reached its limit');
  await world.pass(DAY_MS);
  await world.run(automation);
});

test('whoever relies on a skill is told when it is deleted or made private, and only where runs could read it', async () => {
  const { owner, member, orgId } = world;
  const input = { files: [{ path: 'SKILL.md', content: 'Be kind.' }], visibility: 'workspace' };
  const skills: { id: string; name: string }[] = [];
  for (const name of ['Tone', 'Layout', 'Unused']) {
    skills.push((await member.call('POST', `/skills?org=${orgId}`, { ...input, name })).body.skill);
  }
  const using = (used: typeof skills) => used.map(({ name, id }) => `Use the skill "${name}" (id ${id}).`).join('\n\n');
  const automation = await world.create({ name: 'Letters', prompt: using(skills) });
  await patch(owner, automation, { prompt: using(skills.slice(0, 2)) });
  await world.create({ name: 'Own', prompt: using(skills), ...(await world.seat()) }, member);
  const [tone, layout, unused] = skills.map(({ id }) => `/skills/${id}?org=${orgId}`);
  const attached = async (path: string) => (await member.call('GET', path)).body.skill.installCount;
  expect([await attached(tone!), await attached(unused!)]).toEqual([2, 1]);

  const told = async (person: TestPerson) =>
    (await world.notices(person)).flatMap(({ title, body }) => (title.endsWith(' has lost a skill') ? body : []));
  const lost = (names: string) => `Runs go on without ${names}: deleted, or not shared with the person they act as.`;
  await member.call('PATCH', tone!, { ...input, name: 'Tone', visibility: 'private' });
  expect([await told(owner), await told(member)]).toEqual([[lost('“Tone”')], []]);
  for (const path of [tone!, layout!, unused!]) await member.call('DELETE', path);
  expect(await told(owner)).toHaveLength(2);
  expect(await told(member)).toHaveLength(3);
  expect((await world.read(automation)).lostSkills).toBe(lost('“Tone”, “Layout”'));
});

test('deleting it stops its agent and takes its history along, and a file that nothing names goes after a day', async () => {
  const { owner, member } = world;
  const [named, loose] = [await upload(owner), await upload(owner)];
  const automation = await world.create({ prompt: naming(named), mode: 'approval' });
  expect([await fetchAs(member, named.attachment.url), await fetchAs(member, loose.attachment.url)]).toEqual([
    200, 404,
  ]);
  await world.pass(DAY_MS + 1);
  expect([await fetchAs(owner, named.attachment.url), await fetchAs(owner, loose.attachment.url)]).toEqual([200, 404]);

  const runId = await world.run(automation);
  await (await world.agentOf(runId)).use('create_comment', { body: 'Hello' });
  expect((await owner.call('DELETE', `/automations/${automation.id}`)).status).toBe(204);
  expect((await owner.call('GET', `/automations/runs/${runId}`)).status).toBe(404);
  await vi.waitUntil(() => world.machine.aborts.length > 0);
  await world.pass(DAY_MS + 1);
  const tables = [
    'automations',
    'automation_runs',
    'automation_uploads',
    'jobs',
    'job_places',
    'messages',
    'action_drafts',
  ];
  expect(tables.filter((table) => world.server.ctx.db.prepare(`SELECT 1 FROM ${table}`).get())).toEqual([]);
});

test('a workspace goes with its automations, whatever their runs are doing', async () => {
  const automation = await world.create({ mode: 'approval', prompt: naming(await upload(world.owner)) });
  await (await world.agentOf(await world.run(automation))).use('delete_issue');
  await world.agentOf(await world.run(automation));
  expect((await world.owner.call('DELETE', `/orgs/${world.orgId}`, { confirm: 'Team' })).status).toBe(204);
  await world.settle();
  expect(world.server.ctx.db.prepare('SELECT 1 FROM automation_runs').get()).toBeUndefined();
});

test('a suggested notice has only the sample’s own fields, with a model and without', async () => {
  const suggest = async (samplePayload: unknown) =>
    (await world.member.call('POST', '/automations/event-notifications/suggest-template', { samplePayload })).body;
  const sample = {
    issue: { title: 'Crash', html_url: 'https://a.example', labels: ['ui'], key: 'API-3F' },
    commit: { key: '6dcb09b', apiKey: 'hunter2' },
    sender: { login: 'author' },
  };
  expect(await suggest(sample)).toEqual({
    title: '{{event.issue.title}}',
    body: 'By {{event.sender.login}}\n{{event.issue.html_url}}',
  });
  const endless = Object.fromEntries(
    ['title', ...'abcdefghijklmnop'].map((name) => [name, name === 'title' ? {} : { $ref: '#/$defs/all' }]),
  );
  expect((await suggest({ properties: endless, $defs: { all: { properties: endless } } })).title).toBe(
    '{{event.title}}',
  );

  const model = await startStubModel(
    undefined,
    'Here: {"title": "New: {{ event.issue.title }}", "body": "{{event.made.up}} {{event.issue.labels.0}}"}',
  );
  Object.assign(world.server.ctx.config, modelsAt(model.url, 'anthropic'));
  expect(await suggest(sample)).toEqual({ title: 'New: {{event.issue.title}}', body: '{{event.issue.labels.0}}' });
  const { prompt } = model.sideRequests.at(-1)!;
  expect(['API-3F', '6dcb09b', 'hunter2'].filter((each) => prompt.includes(each))).toEqual(['API-3F', '6dcb09b']);
  model.stop();
});
