/*
 * Checks how schedule triggers turn passing time into runs, by driving a server world through a
 * clock that the tests move themselves. Each test makes automations at a known hour, moves the
 * clock on or back, sometimes with the server restarted or the machine unplugged, and then reads
 * back runs, events and notices. Expected times are hours after the shared `midnight`, so 33 is
 * 09:00 on the second day. Each test gets a world of its own, and the order of clock moves within
 * a test matters, because a schedule's next time is stored and carried from one move to the next.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isLiveRun } from '../../common/automations';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '../../common/durations';
import { type AutomationWorld, startAutomationWorld } from '../testing/automations';

let world: AutomationWorld;
/** Midnight in UTC. */
let midnight: number;
beforeEach(async () => {
  world = await startAutomationWorld();
  // Rounding up puts the start at or after the real time, and on a day's boundary, so a daily
  // 09:00 schedule made now first comes at hour 9.
  midnight = Math.ceil(Date.now() / DAY_MS) * DAY_MS;
  await world.setTime(midnight);
});
afterEach(() => world.close());

const schedule = (misfirePolicy: string, rrule = 'FREQ=DAILY;BYHOUR=9;BYMINUTE=0') => ({
  triggers: [{ kind: 'schedule', enabled: true, rrule, timezone: 'UTC', misfirePolicy }],
});
/** The hours since midnight that its runs stand for. */
const hoursOf = ({ id }: { id: string }) =>
  world.server.ctx.db
    .prepare<[string], number>('SELECT scheduled_for FROM automation_runs WHERE automation_id = ? ORDER BY seq')
    .pluck()
    .all(id)
    .map((at) => (at - midnight) / HOUR_MS);
const missed = async (automation: { id: string }) =>
  (await world.read(automation)).events.filter(({ kind }) => kind === 'trigger_missed').map(({ message }) => message);
const waitsFor = async (automation: { id: string }) =>
  (await world.read(automation)).events.find(({ kind }) => kind === 'run_waiting')?.message;

test.each([
  ['off', true],
  ['asleep', false],
])('each policy after three days %s', async (_, restart) => {
  // Made one after the other, so that the indexes below match the policies: skip, run_once,
  // catch_up, and catch_up with a limit of 2.
  const made = [];
  for (const policy of ['skip', 'run_once', 'catch_up']) made.push(await world.create(schedule(policy)));
  made.push(await world.create({ ...schedule('catch_up'), policy: { maxRunsPerDay: 2 } }));
  await world.pass(3 * DAY_MS, { restart });

  // At hour 72 the times 9, 33 and 57 are due. `skip` drops them, as the last is 15 hours late,
  // `run_once` keeps the last, and `catch_up` keeps all. With a limit of 2 the oldest two are
  // granted, because `fire` cuts the list from its end.
  expect(made.map(hoursOf)).toEqual([[], [57], [9, 33, 57], [9, 33]]);
  // Each count is the times due less the runs granted: 3 - 0, 3 - 1 and 3 - 3. A count of zero
  // writes no event.
  expect(await Promise.all(made.slice(0, 3).map(missed))).toEqual([
    ['3 missed times were left out.'],
    ['2 missed times were left out.'],
    [],
  ]);
  const { triggers, runs } = await world.read(made[2]!);
  // Hour 81 is 3 * 24 + 9, the first 09:00 after the three days.
  expect(triggers[0]!.nextRunAt).toBe(midnight + 81 * HOUR_MS);
  const first = new Date(midnight).toISOString().slice(0, 10);
  // Runs are read newest first, so the last one stands for the first day. Its prompt has to name
  // the time it stands for, not the time at which it begins.
  expect((await world.agentOf(runs.at(-1)!.id)).run.prompt).toContain(`the scheduled time ${first} 09:00`);
});

test('a time has one run, also when the clock is set back, and none while the last one is still queued', async () => {
  const automation = await world.create(schedule('skip', 'FREQ=HOURLY'));
  // One millisecond short of the first hour, so nothing may be due yet.
  await world.pass(HOUR_MS - 1);
  expect(hoursOf(automation)).toEqual([]);
  await world.pass(2 * MINUTE_MS);
  await world.agentOf((await world.read(automation)).runs[0]!.id);
  await world.setTime(midnight);
  const { id } = (await world.read(automation)).triggers[0]!;
  // Switching the trigger off and on has its next time worked out again by the clock that was set
  // back, which makes hour 1 lie ahead a second time.
  for (const enabled of [false, true])
    await world.owner.call('PATCH', `/automations/${automation.id}/triggers/${id}`, { enabled });
  await world.setTime(midnight + HOUR_MS);
  // A second run for the same time would make this [1, 1].
  expect(hoursOf(automation)).toEqual([1]);

  const waiting = await world.create({ ...schedule('run_once', 'FREQ=HOURLY'), ...(await world.seat()) });
  // A session that is busy keeps the run queued, which is the state the next two passes need.
  world.server.ctx.db.exec("UPDATE seats SET status = 'running'");
  await world.pass(HOUR_MS);
  await world.pass(HOUR_MS);
  // Hour 2 is queued. At hour 3 `chosen` finds that run still waiting and returns nothing, so hour
  // 3 counts as the one missed time. The machine is there, so the waiting run keeps standing for
  // hour 2.
  expect(hoursOf(waiting)).toEqual([2]);
  expect(await missed(waiting)).toEqual(['1 missed time was left out.']);
});

test('with a limit of 1 a daily run comes each day, also after a late one, and when the clocks go forward', async () => {
  await world.setTime('2027-03-26T00:00Z');
  const { triggers } = schedule('run_once');
  const daily = { triggers: [{ ...triggers[0], timezone: 'Europe/Berlin' }], policy: { maxRunsPerDay: 1 } };
  const automation = await world.create(daily);
  const begun = [];
  // 09:00 in Berlin is 08:00 UTC up to the 27th and 07:00 UTC from the 28th, when summer time
  // begins. The first run is seven hours late, so the next ones follow after 17, 23 and 24 hours.
  // A limit that simply asked for 24 hours between starts would hold up two of them.
  for (const time of ['26T15:00', '27T08:00', '28T07:00', '29T07:00']) {
    await world.setTime(`2027-03-${time}Z`);
    const { id } = (await world.read(automation)).runs[0]!;
    (await world.agentOf(id)).end();
    begun.push((await world.until(id, 'completed')).startedAt! - Date.now());
  }
  // Zero means that the run started at the very moment the clock was set to, with no wait for the
  // limit.
  expect(begun).toEqual([0, 0, 0, 0]);
});

test('no more begin in a day than the limit allows, however many a closed laptop has missed', async () => {
  const hours = [9, 12, 15];
  // The array turns into "9,12,15" inside the template string, which is the list form that BYHOUR
  // takes.
  const thrice = schedule('catch_up', `FREQ=DAILY;BYHOUR=${hours};BYMINUTE=0`);
  const automation = await world.create({ ...thrice, policy: { maxRunsPerDay: 3 } });
  await world.settle();
  await world.unplug();
  for (let hour = 9; hour < 4 * 24; hour += 3) {
    // Sets the date without firing timers, in steps of three hours from 9 to 93, so that the
    // server sees each scheduled time come while the machine is unplugged.
    vi.setSystemTime(midnight + hour * HOUR_MS);
    await world.settle();
  }
  // Counts the runs that can begin at an hour by ending them one at a time, oldest first. It stops
  // when no run is live, or when the oldest live one carries an `absence`, which means it is being
  // held back.
  const begunAt = async (hour: number) => {
    await world.setTime(midnight + hour * HOUR_MS);
    for (let ended = 0; ; ended++) {
      const run = (await world.read(automation)).runs.findLast(({ status }) => isLiveRun(status));
      if (!run || run.absence) return ended;
      (await world.agentOf(run.id)).end();
      await world.until(run.id, 'completed');
    }
  };
  expect(await begunAt(4 * 24 + 9.5)).toBe(3);
  // The three that have just begun use up the limit of 3, so a run by hand is refused as well.
  await expect(world.run(automation)).rejects.toThrow('reached its limit');
  const later = [];
  // 33.5 is exactly 24 hours after 9.5, when the first three began. At 33 the limit still holds,
  // hence 0, and half an hour later three can begin. From 36 on, each hour listed is a scheduled
  // time and brings its own single run.
  for (const hour of [12, 15, 33, 33.5, 36, 39, 57]) later.push(await begunAt(4 * 24 + hour));
  // Those of the first day back wait for the second, on which all is on time again.
  expect(later).toEqual([0, 0, 0, 3, 1, 1, 1]);
});

test('a daily run that somebody’s own of the evening before holds up comes that evening', async () => {
  await world.setTime(midnight + 17 * HOUR_MS);
  const automation = await world.create({ ...schedule('run_once'), policy: { maxRunsPerDay: 1 } });
  const first = await world.run(automation);
  (await world.agentOf(first)).end();
  await world.until(first, 'completed');
  // The run by hand was at 17:00, so this one has to wait eight hours. That is less than half the
  // 24 hours to the next time, so `fire` queues it instead of leaving it out.
  await world.setTime(midnight + DAY_MS + 9 * HOUR_MS);
  const [run] = (await world.read(automation)).runs;
  expect(run!.absence).toContain('reached its limit');
  // 24 hours after the run by hand, the one that was held up gets its agent.
  await world.setTime(midnight + DAY_MS + 17 * HOUR_MS);
  await world.agentOf(run!.id);
});

test('a clock that is a day ahead for a moment puts nothing off', async () => {
  const hourly = await world.create(schedule('skip', 'FREQ=HOURLY'));
  const unreadable = await world.create(schedule('skip', 'FREQ=HOURLY;BYMINUTE=30'));
  const byHand = await world.create({ triggers: [{ kind: 'manual', enabled: true }] });
  // Three minutes after hour 24 is already too late for `skip`, so the jump ahead makes no run,
  // but it leaves the next time at hour 25.
  await world.pass(DAY_MS + 3 * MINUTE_MS);
  // Such as one with a time zone that an update no longer knows.
  world.server.ctx.db
    .prepare(
      "UPDATE automation_triggers SET settings = json_set(settings, '$.timezone', 'No/Where') WHERE automation_id = ?",
    )
    .run(unreadable.id);
  // Swallows a single call only; a further error would still be printed.
  vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  await world.unplug();
  // Asked for while the clock is ahead and the machine is away, this run must still begin after
  // the clock goes back by a day.
  const run = await world.run(byHand);
  await world.setTime(midnight + MINUTE_MS);
  (await world.agentOf(run)).end();
  await world.until(run, 'completed');
  await world.pass(HOUR_MS);
  // `bringBackSchedules` moves the next time from 25 back to 1, and the pass to 01:01 fires it.
  // Without that step the schedule would stay silent for a day.
  expect(hoursOf(hourly)).toEqual([1]);
  // Working out its next time throws, so `withEach` switches off this trigger and goes on with the
  // others.
  expect((await world.read(unreadable)).triggers[0]!.enabled).toBe(false);
});

test('a run of a day that hasn’t come yet, by a clock that was wrong, uses up no limit', async () => {
  const policy = { maxRunsPerDay: 1 };
  const automation = await world.create({ triggers: [{ kind: 'manual', enabled: true }], policy });
  await world.pass(30 * DAY_MS);
  const run = await world.run(automation);
  await world.agentOf(run).then((agent) => agent.end());
  await world.until(run, 'completed');
  // The finished run now lies about 30 days in the future. If it counted, the limit of 1 would
  // refuse the run below.
  await world.setTime(midnight + HOUR_MS);
  await world.agentOf(await world.run(automation));
});

test('the choice for missed times also holds where only the machine was away', async () => {
  const hours = 'FREQ=DAILY;BYHOUR=9,15;BYMINUTE=0';
  const made = [];
  for (const policy of ['skip', 'run_once', 'catch_up']) made.push(await world.create(schedule(policy, hours)));
  const busy = await world.create(schedule('skip', hours));
  await world.agentOf(await world.run(busy));
  await world.settle();
  await world.unplug();
  // Each time is followed by looks one and three minutes later, so that a waiting run can outlast
  // the grace before the next time comes.
  for (const minutes of [9 * 60, 9 * 60 + 1, 9 * 60 + 3, 15 * 60, 15 * 60 + 1, 15 * 60 + 3]) {
    vi.setSystemTime(midnight + minutes * MINUTE_MS);
    await world.settle();
  }
  await world.pass(MINUTE_MS);
  const waiting = async ({ id }: { id: string }) =>
    (await world.read({ id })).runs.filter(({ status }) => status !== 'cancelled').length;
  // `skip` queues 9, which is later cancelled; at 15 `hasLeftOneOut` finds that run and makes no
  // other. `run_once` keeps its one waiting run and moves it from 9 to 15. `catch_up` queues both.
  expect(made.map(hoursOf)).toEqual([[9], [15], [9, 15]]);
  expect(await Promise.all(made.map(waiting))).toEqual([0, 1, 2]);
  expect((await world.read(made[1]!)).runs[0]).toMatchObject({ status: expect.not.stringMatching('cancelled') });
});

test('a run that waits for its machine stands for the latest time, also for one that the server was off at', async () => {
  const automation = await world.create(schedule('run_once'));
  await world.settle();
  await world.unplug();
  for (const hours of [9, 34]) {
    vi.setSystemTime(midnight + hours * HOUR_MS);
    // The restart comes after the jump to hour 34, so hour 33 is found only when the server starts
    // again. The run waiting since hour 9 is then moved to 33 instead of a second one being made.
    if (hours > 24) await world.server.restart();
    await world.settle();
  }
  expect(hoursOf(automation)).toEqual([33]);
});

test('a run that waits for its agent’s tool stands for the latest time, or is left out where missed times are', async () => {
  const tools = (installed: boolean) =>
    world.machine.socket.emitWithAck('worker:info', { agents: [{ id: 'claude', label: 'Claude Code', installed }] });
  const hours = 'FREQ=DAILY;BYHOUR=9,15;BYMINUTE=0';
  const policies = ['skip', 'run_once', 'catch_up'];
  const made = await Promise.all(policies.map((policy) => world.create(schedule(policy, hours))));
  await tools(false);
  for (const hour of [9, 15]) {
    await world.setTime(midnight + hour * HOUR_MS - MINUTE_MS);
    for (const minutes of [0, 1, 3]) {
      vi.setSystemTime(midnight + hour * HOUR_MS + minutes * MINUTE_MS);
      await world.settle();
      // The reason for waiting is recorded asynchronously, so this polls until the event names the
      // tool before the clock moves on.
      await vi.waitFor(async () => expect(await waitsFor(made[1]!)).toContain('Claude Code'));
    }
  }
  // Unlike with a machine that is away, `skip` makes a run for 15 too. Both of its runs end up
  // cancelled, as the last expectation shows.
  expect(made.map(hoursOf)).toEqual([[9, 15], [15], [9, 15]]);
  const told = (await world.notices(world.owner)).filter(({ title }) => title.endsWith('can’t start'));
  // Two times have passed for each of three automations, yet only three notices are sent.
  expect(told).toHaveLength(3);

  // Its connection takes the jumps of the clock for a sleep.
  await world.pass(MINUTE_MS);
  await tools(true);
  const { runs } = await world.read(made[1]!);
  expect((await world.agentOf(runs[0]!.id)).run.prompt).toContain(' 15:00');
  expect((await world.read(made[0]!)).runs.map(({ status }) => status)).toEqual(['cancelled', 'cancelled']);
});

test.each([
  ['FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR,SA,SU;BYHOUR=9;BYMINUTE=0', 1, 4],
  ['FREQ=HOURLY', 0, 24],
])(
  'whoever relies on %s hears once that times are left out, until one has its run again',
  async (rrule, notices, leftOut) => {
    const automation = await world.create(schedule('skip', rrule));
    const told = async () => (await world.notices(world.owner)).filter(({ title }) => title.endsWith('left out a run'));
    // Hour 9 is found an hour late after the restart, which is past the grace.
    await world.pass(10 * HOUR_MS, { restart: true });
    for (let days = 0; days < 3; days++) await world.pass(DAY_MS, { restart: true });
    expect(await told()).toHaveLength(notices);
    // For the daily rule the hours 9, 33, 57 and 81 are missed one per pass. Each adds 1 to the
    // number in the same event, as long as that event is still the automation's latest.
    expect((await missed(automation))[0]).toBe(`${leftOut} missed times were left out.`);
    // Exactly on time, so the run begins. That ends the silence, and the next miss, hour 129 seen
    // at 130, is told again.
    await world.setTime(midnight + 4 * DAY_MS + 9 * HOUR_MS);
    await world.agentOf((await world.read(automation)).runs[0]!.id);
    await world.pass(DAY_MS + HOUR_MS, { restart: true });
    expect(await told()).toHaveLength(2 * notices);
  },
);

test('whoever relies on a run hears that its machine keeps it waiting, until it starts', async () => {
  const made = [await world.create(schedule('run_once')), await world.create(schedule('run_once', 'FREQ=HOURLY'))];
  const told = () =>
    world.server.ctx.db
      .prepare("SELECT title FROM notices WHERE read_at IS NULL AND title LIKE '%waits for its machine'")
      .all().length;
  await world.settle();
  await world.unplug();
  const at = async (hours: number) => {
    vi.setSystemTime(midnight + hours * HOUR_MS);
    await world.settle();
    return told();
  };
  // The awaits run from left to right, so the clock only moves forward. Half an hour of waiting
  // brings no notice, an hour and a half does.
  expect([await at(9), await at(9.5), await at(10.5), await at(12), await at(34)]).toEqual([0, 0, 1, 1, 2]);
  await world.pass(MINUTE_MS);
  for (const automation of made) await world.agentOf((await world.read(automation)).runs[0]!.id);
  // Only unread notices are counted, so the start of a run has to clear its own.
  expect(told()).toBe(0);
});

test('whoever relies on a run hears that its session’s agent keeps it waiting, until it starts', async () => {
  const seat = await world.seat();
  await world.create({ ...schedule('run_once'), ...seat });
  const setStatus = (status: string) => world.server.ctx.db.prepare('UPDATE seats SET status = ?').run(status);
  const told = () =>
    world.server.ctx.db
      .prepare("SELECT title FROM notices WHERE read_at IS NULL AND title LIKE '%waits for its agent'")
      .all().length;
  setStatus('running');
  await world.setTime(midnight + 9 * HOUR_MS);
  expect(told()).toBe(0);
  await world.pass(2 * HOUR_MS);
  // A further hour of waiting must not add a second notice.
  await world.pass(HOUR_MS);
  expect(told()).toBe(1);
  setStatus('idle');
  await world.settle();
  await world.agentOf(seat.roomId);
  expect(told()).toBe(0);
});

test('an agent that goes through the runs of an absence keeps none of them waiting', async () => {
  const seat = await world.seat();
  await world.create({ ...schedule('catch_up'), ...seat });
  await world.settle();
  await world.unplug();
  for (const hours of [9, 33, 57]) {
    vi.setSystemTime(midnight + hours * HOUR_MS);
    await world.settle();
  }
  await world.pass(2 * HOUR_MS);
  for (let runs = 0; runs < 3; runs++) {
    const agent = await world.agentOf(seat.roomId);
    // Gives the server the chance to complain about the runs still queued behind this one before
    // it ends.
    await world.settle();
    agent.end();
  }
  expect((await world.notices(world.owner)).filter(({ title }) => title.endsWith('waits for its agent'))).toEqual([]);
});

test('an alert goes on beyond its daily limit, which only keeps it from making up for all that it missed', async () => {
  const rule = await world.create({
    ...schedule('catch_up', 'FREQ=HOURLY'),
    notificationOnly: true,
    policy: { maxRunsPerDay: 2 },
  });
  for (let hours = 0; hours < 4; hours++) await world.pass(HOUR_MS);
  // The limit of 2 is spent after hour 2, but `fire` grants an alert at least one time, so 3 and 4
  // still come.
  expect(hoursOf(rule)).toEqual([1, 2, 3, 4]);
  await world.pass(5 * HOUR_MS, { restart: true });
  // Hours 5 to 9 are due together. With nothing left of the limit, `slice(-1)` keeps only the
  // latest, 9.
  expect(hoursOf(rule)).toEqual([1, 2, 3, 4, 9]);
});

test('times that pass while it is paused are not missed, and only a new rule or zone moves the anchor', async () => {
  const automation = await world.create(schedule('catch_up', 'FREQ=DAILY;INTERVAL=2;BYHOUR=9'));
  const change = async (path: string, body: object) =>
    (await world.owner.call('PATCH', `/automations/${automation.id}${path}`, body)).body;
  // Pausing clears the next time, so no times pile up in the three days that follow.
  expect((await change('', { enabled: false })).triggers[0].nextRunAt).toBeNull();
  await world.pass(3 * DAY_MS);
  const resumed = await change('', { enabled: true });
  await world.settle();
  expect(hoursOf(automation)).toEqual([]);
  expect(resumed.automation.updatedAt).toBe(automation.updatedAt);
  const path = `/triggers/${resumed.triggers[0].id}`;
  const nextHour = async (patch: object) => ((await change(path, patch)).triggers[0].nextRunAt - midnight) / HOUR_MS;
  // The rule is the same apart from its spelling, so the anchor stays on day 0. Every second day
  // from there gives days 0, 2 and 4, and day 4 is the next after day 3.
  expect(await nextHour({ misfirePolicy: 'skip', rrule: 'RRULE:freq=daily;interval=2;byhour=9' })).toBe(4 * 24 + 9);
  // A different hour is a new rule, so counting starts again from now, and day 3 itself qualifies
  // at 10:00.
  expect(await nextHour({ rrule: 'FREQ=DAILY;INTERVAL=2;BYHOUR=10' })).toBe(3 * 24 + 10);
});

test('the workspace’s usage counts the triggers of the automations that it still has', async () => {
  // Only the first of the two is taken out and deleted, which leaves one automation with one
  // trigger to count.
  const [deleted] = [await world.create(schedule('skip')), await world.create(schedule('skip'))];
  await world.owner.call('DELETE', `/automations/${deleted.id}`);
  const { usage } = (await world.owner.call('GET', `/orgs/${world.orgId}/entitlements`)).body;
  expect(usage).toMatchObject({ automations: 1, triggers: 1 });
});

test('one broken schedule stops no other', async () => {
  const [broken, sound] = [await world.create(schedule('skip')), await world.create(schedule('skip'))];
  world.server.ctx.db
    .prepare(
      "UPDATE automation_triggers SET settings = json_set(settings, '$.timezone', 'Gone/Away') WHERE automation_id = ?",
    )
    .run(broken.id);
  await world.pass(9 * HOUR_MS);
  expect(hoursOf(sound)).toEqual([9]);
  // Arrays must match in length here, so the broken one has exactly two events, the failure being
  // the first in the list.
  expect(await world.read(broken)).toMatchObject({
    triggers: [{ enabled: false }],
    events: [{ kind: 'trigger_failed' }, {}],
  });

  const { id, failure } = (await world.read(broken)).triggers[0]!;
  expect(failure).toBeTruthy();
  // Correcting the zone and switching the trigger on again also has to remove the stored failure.
  const mended = { timezone: 'UTC', enabled: true };
  const { body } = await world.owner.call('PATCH', `/automations/${broken.id}/triggers/${id}`, mended);
  expect(body.triggers[0].failure).toBeUndefined();
});

test('a schedule that ends after some times counts none from before it was made', async () => {
  const automation = await world.create(schedule('catch_up', 'FREQ=HOURLY;COUNT=3'));
  await world.pass(5 * HOUR_MS);
  // Midnight is a whole hour as well. If it counted towards the three, only 1 and 2 would get
  // runs.
  expect(hoursOf(automation)).toEqual([1, 2, 3]);
});
