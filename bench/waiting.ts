/*
 * Measures what the app's window costs while an agent only waits: the processor time of the
 * browser's processes and the frames drawn for the orb. A stub model plays a long chat that ends
 * in a command without an end, and later one that needs approval. `run` brings the window into
 * three states, and `watch` measures each over the same span: at the end of the chat, scrolled up,
 * and with the approval on view. The processor time comes from `/proc`, so this needs Linux.
 */
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { callAsPerson, openRoom, send, startAppWithTools } from '../e2e/agent-app';
import { signIn } from '../e2e/desktop-app';
import { agentToolsBin, type Step, startStubModel } from '../test/agent-tools';

/** A third of the 42 % that this room cost with its animations at 60 frames a second and a rounded clip around it. */
const MAX_CORE_PERCENT = 14;
const WATCH_MS = 5000;
const TICKS_PER_SECOND = 100;

const LONG_CHAT: Step[] = Array.from({ length: 40 }, (_, step) => ({
  say: `Step **${step}**: ${'the agent says what it is about to do, and why. '.repeat(6)}`,
  shell: `echo ${step}`,
}));

/**
 * Gives a list of one or none, so that `flatMap` drops a process that ended between the listing
 * and the reading. The program's name in `stat` may hold spaces and brackets, so the fields are
 * counted from after the last `) `: 1 is the parent, 11 and 12 are the user and system time.
 */
function readProcess(pid: string) {
  try {
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ');
    const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8');
    return [{ pid, parent: fields[1]!, ticks: Number(fields[11]) + Number(fields[12]), command }];
  } catch {
    // It has ended meanwhile.
    return [];
  }
}

/** The processor time of the browser with that profile and of all that it started, in clock ticks. */
function browserTicks(profile: string): number {
  const all = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap(readProcess);
  const own = new Set(all.filter(({ command }) => command.includes(profile)));
  // A set also visits what is added during the loop, so children of children are found as well,
  // and none is counted twice.
  for (const { pid } of own) for (const each of all) if (each.parent === pid) own.add(each);
  return [...own].reduce((sum, { ticks }) => sum + ticks, 0);
}

/**
 * Changes the prototype, so contexts that exist already are counted too. `watch` must set
 * `orbFrames` to 0 before the count means anything.
 */
const COUNT_ORB_FRAMES = `{
  const { putImageData } = OffscreenCanvasRenderingContext2D.prototype;
  OffscreenCanvasRenderingContext2D.prototype.putImageData = function (...args) {
    globalThis.orbFrames++;
    putImageData.apply(this, args);
  };
}`;

/** What the window costs while nobody touches it. */
async function watch(page: Page, profile: string) {
  // In the corner the pointer hovers over nothing in the chat, and the pause lets the effects of
  // the last step fade.
  await page.mouse.move(0, 0);
  await delay(1500);
  await page.evaluate('globalThis.orbFrames = 0');
  const before = browserTicks(profile);
  await delay(WATCH_MS);
  const seconds = (browserTicks(profile) - before) / TICKS_PER_SECOND;
  // 70 ticks are 0.7 seconds, and over 5 seconds that makes 14 %. Several busy cores can bring it
  // above 100.
  return { percent: Math.round((seconds * 100_000) / WATCH_MS), frames: await page.evaluate<number>('orbFrames') };
}

/** A long chat whose agent only waits: for a command, then for an approval. */
export async function run() {
  const bin = await agentToolsBin();
  if (!bin) return [{ name: 'A waiting agent', value: 'skipped: no registry to install the agent tools from' }];
  const model = await startStubModel([
    ...LONG_CHAT,
    { todos: [{ text: 'Wait for the build', status: 'in_progress' }] },
    { shell: 'tail -f /dev/null' },
  ]);
  const app = await startAppWithTools(bin, model.url, (home) => mkdirSync(join(home, 'project')));
  try {
    await signIn(app, { email: 'owner@example.com', name: 'Owner' });
    const page = await app.page();
    const profile = join(app.home, 'app', 'browser');
    const { roomId } = await openRoom(app, 'Waiting', [{ label: 'Bolt', backend: 'claude-code' }]);
    await page.evaluate(COUNT_ORB_FRAMES);
    await send(page, 'Build it');
    // The waiting command comes after all the steps of the long chat, hence the long timeout.
    await page.getByRole('status').getByText('tail -f').waitFor({ timeout: 120_000 });
    const onView = await watch(page, profile);

    // The wheel turns whatever lies under the pointer, so it is put over the chat first.
    await page.getByText('Wait for the build').last().hover();
    await page.mouse.wheel(0, -2000);
    const scrolledUp = await watch(page, profile);

    // The command never ends by itself, so it is stopped before the next message. The approval
    // mode has to change before that message too, or the new command could run without asking.
    // Nobody answers the question, so the agent goes on waiting.
    await page.getByRole('button', { name: 'Stop generating' }).click();
    await callAsPerson(app, 'PATCH', `/rooms/${roomId}/settings`, { approvalMode: 'all' });
    model.play({ shell: 'rm -r build' });
    await send(page, 'Tidy up');
    await page.getByText('Allow Bash to run?').scrollIntoViewIfNeeded();
    const asking = await watch(page, profile);

    // Only the frames decide; the share of a core is shown beside them.
    const resting = (name: string, { frames, percent }: typeof asking) => ({
      name,
      value: `${frames} (${percent} % of a core)`,
      limit: '0',
      ok: frames === 0,
    });
    return [
      {
        name: 'A long chat while its agent waits, of one core',
        value: `${onView.percent} %`,
        limit: `${MAX_CORE_PERCENT} %`,
        ok: onView.percent <= MAX_CORE_PERCENT,
      },
      { name: 'Frames of the orb meanwhile, per second', value: String(Math.round((onView.frames * 1000) / WATCH_MS)) },
      resting('Frames of the orb while it is out of view', scrolledUp),
      resting('Frames of the orb while an approval waits', asking),
    ];
  } finally {
    await app.close();
    model.stop();
  }
}
