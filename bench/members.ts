/*
 * Measures how long the desktop app's page is blocked while a member list of 1,000 opens and is
 * then scrolled to its end. The people are written straight into the server's database file, and
 * the page picks up their workspace through local storage and a reload. Signing in has to come
 * first, because the team is created for the owner's row, which is looked up by email.
 */
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { signIn, startDesktopApp } from '../e2e/desktop-app';
import { createPerson, personByEmail } from '../src/server/accounts/people';
import { openDatabase } from '../src/server/core/database';
import { createTeam } from '../src/server/workspaces/create';

const MEMBERS = 1000;
const MAX_TASK_MS = 50;
const OWNER = { email: 'owner@example.com', name: 'Owner' };

function createLargeTeam(file: string): string {
  const db = openDatabase(file);
  // One transaction spares a commit for each person. The loop starts at 1 and adds 999 people, the
  // owner being the thousandth, and n doubles as a distinct, rising joined_at.
  const team = db.transaction(() => {
    const id = createTeam(db, personByEmail(db, OWNER.email)!.id, 'Large team');
    const addMember = db.prepare(`INSERT INTO members (org_id, person_id, role, joined_at) VALUES (?, ?, 'member', ?)`);
    for (let n = 1; n < MEMBERS; n++) {
      const person = createPerson(db, { email: `member-${n}@example.com`, name: `Member ${n}`, password: 'none' })!;
      addMember.run(id, person.id, n);
    }
    return id;
  })();
  db.close();
  return team;
}

/** The longest task while a script runs in the page; the browser reports only those over 50 ms. */
async function longestTask(name: string, page: Page, script: string) {
  // The script is pasted between the helpers and the final wait, so it can use frame and list.
  // frame resolves in a timer set from an animation frame, which lets the browser paint first.
  // list looks the element up anew on each call, as it doesn't exist until the tab is open.
  // Entries reach the observer with a delay, hence the 300 ms before it is disconnected.
  const ms = await page.evaluate<number>(`(async () => {
    let longest = 0;
    const observer = new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) longest = Math.max(longest, duration);
    });
    observer.observe({ type: 'longtask' });
    const frame = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
    const list = () => document.querySelector('[role=list][aria-label=Members]');
    await frame();
    ${script}
    await new Promise((done) => setTimeout(done, 300));
    observer.disconnect();
    return longest;
  })()`);
  return {
    name,
    value: ms ? `${ms.toFixed(0)} ms` : 'none over 50 ms',
    limit: `${MAX_TASK_MS} ms`,
    ok: ms <= MAX_TASK_MS,
  };
}

/** The members of a large workspace, in the real app. */
export async function run() {
  const app = await startDesktopApp();
  try {
    await signIn(app, OWNER);
    const team = createLargeTeam(join(app.home, 'server', 'server.db'));
    const page = await app.page();
    // Has to be stored before the reload, as the page that comes up then reads it.
    await page.evaluate(`localStorage.setItem('plove:selectedWorkspace', '${team}')`);
    await page.reload();
    await page.getByRole('button', { name: 'Settings', exact: true }).click();
    await page.getByText('Workspace profile').waitFor();
    // The elements are awaited in order, and the second needs the list that the first has opened.
    // Its loop stops within 1 pixel of the end, because scrollTop can be a fraction and the exact
    // sum may never be reached.
    return [
      await longestTask(
        `longest task while ${MEMBERS} members open`,
        page,
        `document.querySelector('[data-tab=members]').click();
        while (!list()?.textContent.includes('Member')) await frame();`,
      ),
      await longestTask(
        'longest task while scrolling through them',
        page,
        `while (list().scrollTop + list().clientHeight < list().scrollHeight - 1) {
          list().scrollTop += 200;
          await frame();
        }`,
      ),
    ];
  } finally {
    await app.close();
  }
}
