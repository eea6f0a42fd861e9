/*
 * Measures in a real browser how long the app's pages take to switch tabs and to answer a key in
 * the session palette, each against one frame at 60 a second. `run` starts an API server with
 * invented sessions and a server for the built pages, then gives both addresses to `measure`. The
 * script from `bridge` plays the desktop host, so no desktop program has to run. The clock runs
 * inside the page, in the script from `timed`, so the round trips of the browser driver are not
 * counted.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type Browser, chromium } from 'playwright-core';
import { servePages } from '../src/platform/chromium/page-server';

const TABS = 8;
const ROWS = 4000;
const SESSIONS = 2000;
const FRAME_MS = 1000 / 60;

/** A workspace with many sessions, and nothing else. */
async function startServer() {
  const rooms = Array.from({ length: SESSIONS }, (_, i) => ({
    id: `r${i}`,
    name: `Session ${i} of the team`,
    status: 'active',
  }));
  const orgs = [{ id: 'pers_1', name: 'Personal', isPersonal: true, allowedDomains: [], role: 'owner' }];
  const server = createServer((request, response) => {
    // Matched by the start of the path, so a query may follow. A preflight request to an API path
    // gets 200 too, which the browser needs before it sends the Authorization header to another
    // origin.
    const answer = request.url?.startsWith('/api/rooms') ? rooms : { orgs };
    response.writeHead(request.url?.startsWith('/api/') ? 200 : 404, {
      'Content-Type': 'application/json',
      'Access-Control-Allow-Origin': '*',
      'Access-Control-Allow-Headers': 'Authorization, Content-Type, If-None-Match',
    });
    response.end(JSON.stringify(answer));
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, close: () => server.close() };
}

/** Stands in for the host: someone is signed in, and every other call is answered with nothing. */
const bridge = (serverUrl: string) => `
  const silent = (known) => new Proxy(known, {
    get: (_, name) => name in known ? known[name] : name.startsWith('on') ? () => () => {} : async () => null,
  });
  const group = silent({});
  const worker = { state: 'off', activeRuns: [] };
  const auth = { token: 'token', user: { id: 'u1', email: 'owner@example.com', name: 'Owner' } };
  window.ploveDesktop = silent({
    platform: 'linux',
    launch: { serverUrl: '${serverUrl}', webUrl: '${serverUrl}', version: '0', isPrimary: true, initialPath: '/missing' },
    auth: group, settings: group, find: group, updates: group, offline: group,
    worker: silent({ status: async () => worker }),
    bootstrap: async () => ({ auth, worker, unsent: [], isServerStarting: false }),
  });`;

/**
 * Dispatched as an event inside the page, so the listeners run within the call and their work
 * falls into the measured time.
 */
const press = (code: string) => `window.dispatchEvent(new KeyboardEvent('keydown', {
  code: '${code}', ctrlKey: true, bubbles: true, cancelable: true }));`;

/** The milliseconds of each round of a step in the page, its layout included, with a painted frame between the rounds. */
const timed = (rounds: number, step: string) => `(async () => {
  const times = [];
  for (let round = 0; round < ${rounds}; round++) {
    await new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
    const start = performance.now();
    ${step}
    await null;
    document.body.offsetHeight;
    times.push(performance.now() - start);
  }
  return times;
})()`;

/**
 * Sorts the given list in place. Of 60 values it takes index 30, the upper of the two in the
 * middle.
 */
const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;
const within = (name: string, ms: number) => ({
  name,
  value: `${ms.toFixed(1)} ms`,
  limit: `${FRAME_MS.toFixed(1)} ms`,
  ok: ms <= FRAME_MS,
});

async function measure(browser: Browser, serverUrl: string, pageUrl: string) {
  const page = await browser.newPage({ viewport: { width: 1360, height: 880 } });
  await page.addInitScript({ content: bridge(serverUrl) });
  await page.goto(pageUrl);
  // One tab is open from the start, so seven clicks make eight.
  for (let tab = 1; tab < TABS; tab++) await page.getByText('Back to sessions').click({ modifiers: ['Control'] });
  await page.evaluate(`for (const area of document.querySelectorAll('main [tabindex="-1"]')) {
    area.insertAdjacentHTML('beforeend', '<p class="px-2"><span>A row</span> <b>of a long page</b></p>'.repeat(${ROWS}));
  }`);
  // These 16 rounds, two for each tab, are not kept: the first layout of the new rows must not
  // count as a switch.
  await page.evaluate(timed(2 * TABS, press('Tab')));
  const switches = (await page.evaluate(timed(60, press('Tab')))) as number[];

  await page.keyboard.press('Control+k');
  await page.getByPlaceholder('Go to a session').fill(`session ${SESSIONS - 1}`);
  await page.getByText(`Session ${SESSIONS - 1} of the team`).waitFor();
  // `round` comes from the loop in `timed`: round 0 types "s", round 12 all 13 characters, and
  // round 13 starts again. The setter of the prototype is used because React puts its own on the
  // element, and would otherwise take the input event for no change.
  const typing = `
    const input = document.activeElement;
    const text = 'session 19 of'.slice(0, 1 + (round % 13));
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value').set.call(input, text);
    input.dispatchEvent(new Event('input', { bubbles: true }));`;
  const keys = (await page.evaluate(timed(60, typing))) as number[];
  return [
    within(`switching among ${TABS} tabs with ${ROWS} rows each`, median(switches)),
    within(`a key in the palette over ${SESSIONS} sessions`, median(keys)),
  ];
}

export async function run() {
  const server = await startServer();
  const pages = await servePages({ pages: 'dist/newest/pages', host: 'nuvra.localhost', serverOrigin: server.url });
  // The rule leads port 80 of the made-up host to the port that the page server got, so the
  // address needs no port.
  const browser = await chromium.launch({
    executablePath: process.env.NUVRA_BROWSER,
    args: ['--no-sandbox', `--host-resolver-rules=MAP nuvra.localhost:80 127.0.0.1:${pages.port}`],
  });
  try {
    return await measure(browser, server.url, 'http://nuvra.localhost/');
  } finally {
    await browser.close();
    pages.close();
    server.close();
  }
}
