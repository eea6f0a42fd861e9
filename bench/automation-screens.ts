/*
 * Measures the page of an automation whose run has 2,000 tool calls, first while its steps are
 * opened and then while it only polls. The answers are made here and served by a replaced fetch
 * inside the page, so the server's work is not part of the figures. Two shapes of transcript are
 * compared, with a single reply at the start or one before each call.
 */
import type { Page } from 'playwright-core';
import { showPage, signIn, startDesktopApp } from '../e2e/desktop-app';
import type { AutomationRunDetail, RunTranscriptEntry } from '../src/common/automations';
import { run as listedRun, snapshot } from '../src/renderer/testing/automation-records';
import { longestTask, painted, until } from './support/long-tasks';

const CALLS = 2000;
const TASK_MS = 50;
const POLLS_MS = 6000;

function transcriptOf(callsPerReply: number): RunTranscriptEntry[] {
  // With 2,000 calls to a reply only call 0 gets one, which makes 4,001 entries; with 1 it is
  // 6,000.
  return Array.from({ length: CALLS }, (_, n): RunTranscriptEntry[] => {
    const call = { callId: `call-${n}`, name: n % 2 ? 'Bash' : 'Read' };
    const reply = { kind: 'assistant', text: `Issue **${n}** lacks a repro, so I ask for \`steps\`.` } as const;
    return [
      ...(n % callsPerReply === 0 ? [reply] : []),
      { kind: 'tool_start', ...call, detail: n % 2 ? `grep -n repro issue-${n}.md` : `issues/issue-${n}.md` },
      { kind: 'tool_done', ...call, detail: 'A line of what it found.\n'.repeat(10) },
    ];
  }).flat();
}

/** The page's requests about the automation are answered in the page, with tags as the server's have them. */
function playAnswers(page: Page, answers: Record<string, unknown>) {
  const bodies = Object.fromEntries(Object.entries(answers).map(([path, answer]) => [path, JSON.stringify(answer)]));
  // An init script runs before the page's own scripts, so the app meets the replaced fetch from
  // the next document on. Paths must match exactly after '/api', and others go to the real server.
  // A request that already carries the tag gets a 304 without a body, as in a poll that finds
  // nothing new.
  return page.addInitScript(`{
    const bodies = ${JSON.stringify(bodies)};
    const real = fetch;
    window.fetch = async (url, init) => {
      const body = bodies[String(url).split('/api')[1]];
      if (!body) return real(url, init);
      await new Promise((done) => setTimeout(done));
      if (new Headers(init.headers).get('If-None-Match')?.includes('"1"')) return new Response(null, { status: 304 });
      return new Response(body, { headers: { ETag: '"1"' } });
    };
  }`);
}

const wait = (ms: number) => `await new Promise((done) => setTimeout(done, ${ms}));`;
const button = (text: string) =>
  `[...document.querySelectorAll('main button')].find((each) => each.textContent.includes('${text}'))`;
const press = (text: string) => `${until(button(text))} ${button(text)}.click(); ${painted}`;

async function measure(page: Page, { summary }: AutomationRunDetail) {
  await showPage(page, '/automations/a1?tab=runs&run=none');
  await page.getByRole('heading', { name: 'Runs' }).waitFor();
  // The summary differs between the two runs and so picks the right one. The last three seconds
  // catch work that follows the clicks.
  const opening = await longestTask(page, `${press(summary!)} ${press('Show steps')} ${press('Used ')} ${wait(3000)}`);
  return {
    [`Opening the steps of ${CALLS} tool calls ${summary}`]: opening,
    'Its unchanged polls': await longestTask(page, wait(POLLS_MS)),
  };
}

export async function run() {
  const shapes = { 'in one stretch': CALLS, 'with a reply before each': 1 };
  const details = Object.entries(shapes).map(([summary, callsPerReply], n): AutomationRunDetail => {
    const listed = listedRun({ id: `r${n}`, summary, status: 'running', startedAt: Date.now(), finishedAt: null });
    return { ...listed, transcript: transcriptOf(callsPerReply), drafts: [], artifacts: [] };
  });
  const app = await startDesktopApp();
  try {
    await signIn(app, { email: 'owner@example.com', name: 'Owner' });
    const page = await app.page();
    // JSON leaves out undefined, so the list comes without transcripts and only a run's own path
    // carries its steps.
    await playAnswers(page, {
      '/automations/a1': snapshot({}, { runs: details.map((detail) => ({ ...detail, transcript: undefined })) }),
      ...Object.fromEntries(details.map((detail) => [`/automations/runs/${detail.id}`, detail])),
    });
    // Pairs and not an object, because 'Its unchanged polls' comes up once for each run and would
    // overwrite itself.
    const tasks: [string, number][] = [];
    for (const detail of details) tasks.push(...Object.entries(await measure(page, detail)));
    return tasks.map(([name, longest]) => ({
      name: `${name}: longest task`,
      value: longest ? `${longest.toFixed(1)} ms` : 'none over the limit',
      limit: `${TASK_MS} ms`,
      ok: longest <= TASK_MS,
    }));
  } finally {
    await app.close();
  }
}
