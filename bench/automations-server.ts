/*
 * Times the server with a long history, a run of many steps and 1,000 schedules that fall due
 * together. Histories and due times are set directly in the database, while automations are made
 * and polled through the HTTP API. An automation with 50 runs gives the measure for one with
 * 50,000. The schedules come late, since the count of queued runs at the end must equal their
 * number.
 */
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as delay } from 'node:timers/promises';
import type * as Clock from '../src/server/automations/clock';
import type * as Transactions from '../src/server/core/transaction';
import type * as Messages from '../src/server/runs/messages';
import type * as TestMachines from '../src/server/testing/machine';
import type * as TestServers from '../src/server/testing/server';
import { openServerModules } from './load/server-modules';
import { figure, medianMs } from './support/timing';

const [FEW_RUNS, MANY_RUNS] = [50, 50_000];
const SCHEDULES = 1000;
const CALLS = 2000;
const MAX_TASK_MS = 50;

/** What the server takes for a long history, for many schedules at once and for a run of many steps. */
export async function run(): Promise<{ name: string; value: string; limit?: string; ok?: boolean }[]> {
  const { load, close } = await openServerModules();
  const server = await (await load<typeof TestServers>('testing/server')).startTestServer();
  try {
    const { ctx } = server;
    const { db } = ctx;
    const { transaction } = await load<typeof Transactions>('core/transaction');
    const { addMessage } = await load<typeof Messages>('runs/messages');
    const { automationClock } = await load<typeof Clock>('automations/clock');
    const owner = await server.person('Owner');
    // Offline, so that the runs stay queued.
    (await (await load<typeof TestMachines>('testing/machine')).playMachine(owner, 'laptop')).disconnect();

    async function create(trigger: object): Promise<string> {
      const prompt = 'Go through the new issues. '.repeat(40);
      const wanted = { prompt, mode: 'approval', backend: 'claude-code', machineId: 'laptop', triggers: [trigger] };
      return (await owner.call('POST', '/automations', wanted)).body.automation.id;
    }
    // The recursive query counts from 1 to the number wanted and makes one completed run for each,
    // with ids such as the automation's id and '_1'. A run of this kind is filled with steps
    // further down.
    async function withHistory(runs: number): Promise<string> {
      const id = await create({ kind: 'manual' });
      db.prepare(
        `WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < @runs)
         INSERT INTO automation_runs (id, automation_id, org_id, source, status, step, backend, created_at, summary, output)
         SELECT @id || '_' || i, @id, @orgId, 'manual', 'completed', NULL, 'claude-code', i, substr(@text, 1, 200), @text FROM n`,
      ).run({ runs, id, orgId: owner.personalId, text: 'Nothing new. '.repeat(100) });
      return id;
    }
    const etags = new Map<string, string>();
    // A known poll sends the tag of an earlier one and must get a 304, any other must get a 200.
    // It throws otherwise, so a wrong kind of answer is never timed. The path must have been
    // polled before it can be known.
    async function poll(path: string, isKnown = false): Promise<void> {
      const headers = { Authorization: `Bearer ${owner.token}`, 'If-None-Match': isKnown ? etags.get(path)! : '' };
      const response = await fetch(`${server.url}/api/automations${path}`, { headers });
      if (response.status !== (isKnown ? 304 : 200)) throw new Error(`${path} answered ${response.status}.`);
      etags.set(path, response.headers.get('etag')!);
      // Reads the body to its end, so that its transfer is part of the time.
      await response.arrayBuffer();
    }

    const [few, many] = [await withHistory(FEW_RUNS), await withHistory(MANY_RUNS)];
    // The result is dropped: these requests only warm up the server, so that the small history is
    // not measured cold.
    await medianMs(() => poll(`/${few}`), 50);
    const ofFew = await medianMs(() => poll(`/${few}`), 50);
    const ofMany = await medianMs(() => poll(`/${many}`), 50);

    const runId = `${few}_1`;
    // Ties the turn to the run, and the messages below name this turn.
    db.prepare("INSERT INTO automation_turns VALUES ('turn', ?, 'Work')").run(runId);
    transaction(ctx, () => {
      for (let call = 0; call < CALLS; call++) {
        const message = {
          roomId: runId,
          role: 'tool' as const,
          toolName: 'Bash',
          content: 'A line of output\n'.repeat(40),
        };
        addMessage(ctx, { ...message, status: 'done' }, { runId: 'turn', callId: String(call) });
      }
    });
    const steps = await medianMs(() => poll(`/runs/${runId}`));
    // Must follow the line above, which stores the tag that it sends.
    const sameSteps = await medianMs(() => poll(`/runs/${runId}`, true));

    const zones = ['Europe/Berlin', 'America/New_York', 'UTC'];
    for (let made = 0; made < SCHEDULES; made++) {
      const rrule = 'FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR;BYHOUR=9;BYMINUTE=0';
      await create({ kind: 'schedule', rrule, timezone: zones[made % zones.length] });
    }
    // Makes all schedules due at the same moment; triggers without a next time stay as they are.
    db.prepare('UPDATE automation_triggers SET next_run_at = ? WHERE next_run_at IS NOT NULL').run(Date.now());
    const stalls = monitorEventLoopDelay({ resolution: 1 });
    stalls.enable();
    // Lets the monitor's timer start before the work that may block the loop.
    await delay(10);
    // A single round, because the check below wants exactly one queued run for each schedule.
    const queueing = await medianMs(() => automationClock(ctx).catchUp(), 1);
    // The jobs have their look after it.
    await delay(200);
    stalls.disable();
    // The runs of the two histories are completed and do not count here.
    const queued = db.prepare("SELECT count(*) FROM automation_runs WHERE status = 'queued'").pluck().get();
    if (queued !== SCHEDULES) throw new Error(`${queued} runs were queued.`);

    // The long history may take twice as long as the short one: 4.3 ms there allow 8.6 ms here.
    return [
      { name: `the snapshot of an automation with ${FEW_RUNS} runs`, value: `${ofFew.toFixed(1)} ms` },
      figure(`the same with ${MANY_RUNS} runs`, ofMany, Number((2 * ofFew).toFixed(1))),
      figure(`the steps of a run with ${CALLS} tool calls from the server`, steps, MAX_TASK_MS),
      figure('a poll of them that finds nothing new', sameSteps, MAX_TASK_MS),
      figure(`until the runs of ${SCHEDULES} schedules that are due at once are queued`, queueing, 5000),
      figure('the longest that the loop stands meanwhile', stalls.max / 1e6, MAX_TASK_MS),
      { name: 'the list of them all from the server', value: `${(await medianMs(() => poll(''))).toFixed(1)} ms` },
    ];
  } finally {
    await server.close();
    await close();
  }
}
