/*
 * Compares how long the server takes to list many skills with short and with long texts, then
 * looks for long tasks while somebody types in the search. Two teams get the same number of skills
 * and differ in the size of the files. The page is opened on the team with the long texts, after
 * the listing has been timed.
 */
import { callAsPerson } from '../e2e/agent-app';
import { type DesktopApp, showPage, signIn, startDesktopApp } from '../e2e/desktop-app';
import { addTeammate, withStore } from '../e2e/teammate';
import { SKILL_CATEGORIES } from '../src/common/api/skills';
import { addSkill } from '../src/server/skills/skill';
import { longestTask, painted } from './support/long-tasks';

/**
 * Also what the listing has to return in full: fewer in a response ends the run with an error.
 */
const SKILLS = 2000;
const MAX_RATIO = 1.5;
const TASK_MS = 50;
const TOPICS = ['release', 'migration', 'browser', 'review', 'incident', 'schema', 'deploy'];

/** A team whose skills each hold that much text. */
async function teamWithSkills(app: DesktopApp, bytes: number): Promise<string> {
  const orgId: string = (await callAsPerson(app, 'POST', '/orgs', { name: `Team ${bytes}` })).org.id;
  // Written straight to the store. The author must be a teammate already, as the owner is looked
  // up by that name.
  withStore(app, ({ db }) => {
    // Somebody else's, since one's own are listed in every workspace.
    const ownerId = db.prepare<[], string>(`SELECT id FROM people WHERE name = 'Author'`).pluck().get()!;
    for (let n = 0; n < SKILLS; n++) {
      // Topics repeat every 7 skills, publishers every 40 and categories every 5. Number 196 is
      // "release checklist 196", which begins with the first text that is typed.
      const topic = TOPICS[n % TOPICS.length]!;
      const publisher = { id: `github:company${n % 40}`, name: `company${n % 40}` };
      const source = { sourceProvider: 'github', sourceName: `${publisher.name}/skills`, publisher };
      // The id holds the size, so the two teams don't clash. The repeated line has 8 characters:
      // 50,000 bytes are 6250 lines, and 1000 are 125.
      addSkill(
        db,
        { id: `skill_${bytes}_${n}`, org_id: orgId, owner_id: ownerId, source: JSON.stringify(source) },
        {
          name: `${topic} checklist ${n}`,
          description: `What to look at before, during and after a ${topic}, and whom to tell about it.`,
          visibility: 'workspace',
          categoryId: SKILL_CATEGORIES[n % 5]!.id,
          tags: [topic, 'checklist'],
          files: [{ path: 'SKILL.md', content: 'A step.\n'.repeat(bytes / 8) }],
        },
      );
    }
  });
  return orgId;
}

/** The median for each team, measured in turns so that the machine's load meets all alike. */
async function listTimes(app: DesktopApp, token: string, teams: string[]): Promise<number[]> {
  const times = teams.map((): number[] => []);
  for (let round = 0; round < 21; round++) {
    for (const [index, org] of teams.entries()) {
      const start = performance.now();
      const response = await fetch(`${app.serverUrl}/api/skills?org=${org}`, {
        headers: { Authorization: `Bearer ${token}` },
      });
      // Reading the body belongs to the measured time, parsing it doesn't.
      const body = await response.text();
      times[index]!.push(performance.now() - start);
      if (JSON.parse(body).skills.length < SKILLS) throw new Error('Not all skills were listed.');
    }
  }
  // Index 10 is the middle of 21 rounds.
  return times.map((each) => each.sort((a, b) => a - b)[10]!);
}

/**
 * `insertText` and `delete` edit the box as a person would, with input events. Each text is
 * deleted letter by letter, so the next one starts in an empty box, and the wide lists that come
 * back are measured too.
 */
const TYPING = `const box = document.querySelector('input[aria-label="Search skills"]');
  box.focus();
  for (const text of ['release checklist 19', 'company3', 'nothing at all']) {
    for (const letter of text) { document.execCommand('insertText', false, letter); ${painted} ${painted} }
    for (const _ of text) { document.execCommand('delete'); ${painted} ${painted} }
  }`;

export async function run() {
  const app = await startDesktopApp();
  try {
    await signIn(app, { email: 'owner@example.com', name: 'Owner' });
    const page = await app.page();
    const token = await page.evaluate<string>('ploveDesktop.bootstrap().then(({ auth }) => auth.token)');
    addTeammate(app, 'Author');
    // The order matters: the first team is the small one in the ratio, and the second is the one
    // shown in the page.
    const teams = [await teamWithSkills(app, 1000), await teamWithSkills(app, 50_000)];
    const [small, large] = (await listTimes(app, token, teams)) as [number, number];

    await showPage(page, `/skills?org=${teams[1]}`);
    // Waits for a first card, so that loading the page isn't taken for the work of typing.
    await page.locator('main h3').first().waitFor();
    // Zero stands for no long task seen, which the figure puts into words.
    const longest = await longestTask(page, TYPING);
    return [
      {
        name: `Listing ${SKILLS} skills of 50 KB, against 1 KB`,
        value: `${(large / small).toFixed(2)} times (${large.toFixed(1)} ms and ${small.toFixed(1)} ms)`,
        limit: `${MAX_RATIO} times`,
        ok: large <= MAX_RATIO * small,
      },
      {
        name: `Typing in the search over ${SKILLS} cards: longest task`,
        value: longest ? `${longest.toFixed(0)} ms` : 'none over the limit',
        limit: `${TASK_MS} ms`,
        ok: longest <= TASK_MS,
      },
    ];
  } finally {
    await app.close();
  }
}
