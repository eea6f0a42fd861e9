import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type StubGithub, startStubGithub } from '../../../test/stub-github';
import type { AutomationListItem } from '../../common/automations';
import { DAY_MS, MINUTE_MS } from '../../common/durations';
import type { RunPromptPayload } from '../../common/worker';
import { instantOf, wallText } from '../core/time-zone';
import { type AutomationWorld, startAutomationWorld } from '../testing/automations';
import { connectApp, hubOf } from '../testing/integrations';

const ZONE = 'Europe/Berlin';
/** Around a weekend in which the clocks go forward. */
const HOLIDAYS = ['03-26', '03-29'];
const PULLS = { owner: 'team', repo: 'project' };
const USAGE = { inputTokens: 1000, outputTokens: 100, cacheReadTokens: 0, cacheWriteTokens: 0, costUsd: 0.01 };

let world: AutomationWorld;
let github: StubGithub;
beforeEach(async () => {
  github = await startStubGithub();
  github.repositories.push({ fullName: 'team/project' });
  world = await startAutomationWorld({ githubApi: github.url });
});
afterEach(async () => {
  await world.close();
  github.stop();
});

const at = (date: string, time: string) => instantOf(Date.parse(`2027-${date}T${time}Z`), ZONE);
const dateOf = (time: number) => wallText(time, ZONE).slice(5, 10);

const daily = (misfirePolicy: string, more: object = {}) => ({
  triggers: [
    { kind: 'schedule', enabled: true, rrule: 'FREQ=DAILY;BYHOUR=9;BYMINUTE=0', timezone: ZONE, misfirePolicy },
  ],
  policy: { maxRunsPerDay: 1 },
  ...more,
});

const answered = new Set<RunPromptPayload>();
async function answer(run: RunPromptPayload) {
  answered.add(run);
  const isDecided = run.prompt.includes('approved your call');
  if (run.prompt.includes('Clean up.') && !isDecided)
    await (await hubOf(run)).call('linear__delete_issue', { id: 'ENG-1' });
  else world.machine.say(run, { kind: 'done', result: 'All tidy.', usage: USAGE });
}

/** Has the laptop's agents do all that there is to do. */
async function work() {
  const atWork = world.server.ctx.db.prepare("SELECT 1 FROM automation_runs WHERE step IN ('agent', 'calling')");
  await vi.waitUntil(async () => {
    for (const run of world.machine.prompts) if (!answered.has(run)) await answer(run);
    await world.settle();
    return !atWork.get();
  });
}

/** The laptop is there from a minute before. */
async function workAt(date: string, time: string) {
  await world.setTime(at(date, time) - MINUTE_MS);
  await world.setTime(at(date, time));
  await work();
}

async function sleepUntil(date: string, time: string) {
  await world.settle();
  await world.unplug();
  vi.setSystemTime(at(date, time));
  await world.settle();
}

test('four weeks with a laptop that is closed at night, at weekends and for four days on end', async () => {
  const { owner, admin, orgId } = world;
  await world.setTime(at('03-14', '20:00'));
  const connected = { provider: 'github', token: github.issueToken('team') };
  const { id: connectionId } = await connectApp(owner, orgId, world.tracker.url, connected);
  const file = { path: 'SKILL.md', content: 'Be brief.' };
  const { skill } = (
    await admin.call('POST', `/skills?org=${orgId}`, { name: 'Tone', files: [file], visibility: 'workspace' })
  ).body;
  const make = (name: string, more: object) => world.create({ name, prompt: `${name}.`, ...more });
  const triage = await make('Triage', daily('skip'));
  const report = await make('Report', daily('run_once', { prompt: `Use the skill "Tone" (id ${skill.id}).` }));
  const changelog = await make('Changelog', daily('catch_up'));
  const cleanUp = await make('Clean up', daily('run_once', { mode: 'approval' }));
  const onPull = { kind: 'composio_event', triggerSlug: 'GITHUB_PULL_REQUEST_EVENT', triggerConfig: PULLS };
  const review = await make('Review', {
    triggers: [{ ...onPull, enabled: true, connectionId }],
    policy: { maxRunsPerDay: 3 },
  });

  const workdays: string[] = [];
  for (let day = at('03-15', '12:00'); day < at('04-10', '00:00'); day += DAY_MS) {
    const date = dateOf(day);
    if (date === '04-07') await workAt(date, '09:00');
    else for (const time of ['09:00', '09:03']) await sleepUntil(date, time);
    if (new Date(day).getUTCDay() % 6 === 0 || HOLIDAYS.includes(date)) {
      await sleepUntil(date, '11:00');
      continue;
    }
    workdays.push(date);
    if (date === '03-17') for (let count = 1; count <= 8; count++) github.openPull('team/project', `Pull ${count}`);
    if (date === '03-24') await admin.call('DELETE', `/skills/${skill.id}?org=${orgId}`);
    await workAt(date, '09:15');
    const [approval] = (await world.read(cleanUp)).approvals;
    await admin.call('POST', `/automations/approvals/${approval!.id}/decision`, { decision: 'approve' });
    await work();
  }
  await sleepUntil('04-09', '20:00');

  const ranOn = async (automation: { id: string }) =>
    (await world.read(automation)).runs.flatMap(({ startedAt }) => (startedAt ? dateOf(startedAt) : [])).reverse();
  const ran = await Promise.all([triage, report, changelog, cleanUp, review].map(ranOn));
  const reviewed = ['03-17', '03-17', '03-17', '03-18', '03-18', '03-18'];
  expect(ran).toEqual([['04-07'], workdays, workdays, workdays, reviewed]);
  expect(workdays).toHaveLength(18);

  const { totals } = (await owner.call('GET', `/orgs/${orgId}/token-usage`)).body;
  expect(totals).toMatchObject({ turns: ran.flat().length, costCents: ran.flat().length });

  const told: Record<string, number> = {};
  for (const { title } of await world.notices(owner)) told[title] = (told[title] ?? 0) + 1;
  expect(told).toEqual({
    'Triage left out a run': 2,
    'Report waits for its machine': 3,
    'Changelog waits for its machine': 3,
    'Clean up waits for its machine': 3,
    'Clean up asks to use linear__delete_issue through Linear (127.0.0.1), Owner’s account': 18,
    'Review was held back': 1,
    'Report has lost a skill': 1,
  });

  const list: AutomationListItem[] = (await owner.call('GET', `/automations?orgId=${orgId}`)).body.automations;
  const lastRuns = list.map(({ automation }) => `${automation.name} ${dateOf(automation.lastRunAt!)}`);
  expect(lastRuns).toEqual(['Review 03-18', 'Clean up 04-09', 'Changelog 04-09', 'Report 04-09', 'Triage 04-07']);
  expect((await owner.call('GET', `/ask-nuvra/${orgId}/digest`)).body.summary).toBe('3 automation runs completed.');
  expect((await world.read(report)).lostSkills).toContain('“Tone”');
  const leftOut = (await world.read(review)).events.filter(({ kind }) => kind === 'run_skipped');
  expect(leftOut.map(({ message }) => /#\d.*/.exec(message!)![0])).toEqual(['#8 Pull 8', '#7 Pull 7']);
  const first = (await world.read(cleanUp)).runs.at(-1)!;
  expect(JSON.stringify((await world.detail(first.id)).transcript)).toContain('Admin approved this call.');
});
