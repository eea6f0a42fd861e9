/** The real app with a team that has some of everything, made by real runs of an agent tool on the scripted model. */
import { join } from 'node:path';
import { makeRepo } from '../src/main/worker/testing/git-fixture';
import { fillBigSwarm } from '../src/server/testing/big-swarm';
import { agentToolsBin, type Script, startStubModel } from '../test/agent-tools';
import { type StubGithub, startStubGithub } from '../test/stub-github';
import { startStubMcp } from '../test/stub-mcp';
import { writeToolWrappers } from '../test/tool-wrappers';
import { callAsPerson, onlineMachineId, startAppWithTools, tokenOf } from './agent-app';
import { type DesktopApp, signIn } from './desktop-app';
import { type Ids, screensOf } from './screens';
import { addTeammate, type Teammate, withStore } from './teammate';

const REPOSITORY = 'acme/payouts';
const REPO_URL = `https://github.com/${REPOSITORY}`;
const RETRY = 'export const tries = 1;\n\nexport const pauseAfter = (attempt: number) => 1000;\n';
const FILES = { 'README.md': '# Payouts\n\nPays sellers every night.\n', 'retry.ts': RETRY };

const ANSWER = `A failed payout is now tried **three times**, with a growing pause:

\`\`\`ts
// 1, 2 and 4 seconds
export const pauseAfter = (attempt: number) => 1000 * 2 ** attempt;
\`\`\`

| Attempt | Pause |
| --- | --- |
| First | 1 s |
| Second | 2 s |

- The change is in \`retry.ts\`.
- See [the repository](${REPO_URL}) for the rest.`;

const RUNBOOK = `## When a payout fails

1. Look at the answer of the bank.
2. Try again with \`npm run retry\`.

> Banks rest on Sundays.

- [x] Alerts are set up
- [ ] Refunds are covered

${ANSWER}`;

const room = (tool: string, args: object) => ({ mcp: 'plove_room', tool, args });
const tracker = (name: string, args: object) => ({
  mcp: 'plove_hub',
  tool: 'call_tool',
  args: { name: `linear__${name}`, arguments: args },
});

/** What the model does, by words of the prompt. The first that fits wins. */
const SCRIPTS: Record<string, Script> = {
  'Go through the new issues': [
    tracker('list_issues', {}),
    tracker('create_comment', { issueId: 'PAY-1', body: 'Which steps lead to it?' }),
    tracker('delete_issue', { issueId: 'PAY-3' }),
  ],
  'Sum up the week': [
    { shell: 'mkdir -p artifacts && echo "Two fixes shipped." > artifacts/week.txt' },
    'Two fixes shipped this week, and one pull request waits for review.',
  ],
  'Sellers wait for their money': [
    { write: 'retry-policy.ts', content: '// Each attempt waits twice as long.\nexport const tries = 3;\n' },
    { shell: "sed -i.old 's/tries = 1/tries = 3/' retry.ts && rm retry.ts.old" },
    room('plove_save_writeup', { markdown: 'Failed payouts are tried again, **three times** at most.' }),
  ],
  'Make the pause grow': [
    { think: 'The pause is fixed, so I read the file first.', read: 'retry.ts' },
    { edit: 'retry.ts', from: '=> 1000;', to: '=> 1000 * 2 ** attempt;' },
    { shell: 'git status --short' },
    room('plove_save_memory', { title: 'Banks rest on Sundays', content: 'No payout leaves then.', kind: 'discovery' }),
    room('plove_create_doc', { title: 'Notes on retries', content: ANSWER }),
    ANSWER,
  ],
  'Check the refunds': ['Refunds are rounded to cents, and their tests pass.'],
};

async function until(what: string, holds: () => unknown): Promise<void> {
  for (const end = Date.now() + 300_000; !(await holds()); ) {
    if (Date.now() > end) throw new Error(`Waited in vain for ${what}.`);
    await new Promise((next) => setTimeout(next, 100));
  }
}

interface Team {
  app: DesktopApp;
  call: (method: string, path: string, body?: object) => ReturnType<typeof callAsPerson>;
  orgId: string;
  ownerId: string;
  machineId: string;
  designer: Teammate;
}

async function addRooms({ app, call, orgId, ownerId, machineId, designer }: Team) {
  const addRoom = async (name: string): Promise<string> => (await call('POST', '/rooms', { name, orgId })).id;
  const [emptyRoomId, splitRoomId, roomId] = [
    await addRoom('Support'),
    await addRoom('Refunds'),
    await addRoom('Payouts'),
  ];
  const seat = { backend: 'claude-code', runtime: 'local', authMode: 'cli', seedContext: false, machineId };
  const addAgent = async (id: string, label: string): Promise<string> => {
    const repoPath = makeRepo(join(app.home, label.toLowerCase()), FILES);
    return (await call('POST', `/rooms/${id}/agents`, { ...seat, label, repoPath })).id;
  };
  await call('POST', `/rooms/${roomId}/spaces`, { name: 'releases' });

  async function work(id: string, agentId: string, prompt: string, lastWords: string) {
    let isAnswered = false;
    const socket = await designer.socket({ roomId: id });
    socket.onAny((_, message) => (isAnswered ||= message?.status === 'done' && message.content?.includes(lastWords)));
    socket.emit('space-message', 'Good morning, @Owner. Two sellers were not paid last night.');
    socket.emit('plove-message', agentId, prompt, { space: { origin: 'space' } });
    await until(`the answer to “${prompt}”`, () => isAnswered);
  }
  const [bolt, patch] = [await addAgent(roomId, 'Bolt'), await addAgent(splitRoomId, 'Patch')];
  await addAgent(splitRoomId, 'Scout');
  await Promise.all([
    work(roomId, bolt, 'Make the pause grow with each attempt.', 'for the rest'),
    work(splitRoomId, patch, 'Check the refunds, please.', 'their tests pass'),
  ]);
  await designer.call('POST', `/dms/${ownerId}/messages`, { orgId, content: 'Do you have a minute for the review?' });
  await call('POST', `/dms/${designer.id}/messages`, { orgId, content: 'Yes, right after lunch.' });
  return { roomId, splitRoomId, emptyRoomId };
}

async function addIssues({ call, orgId, machineId }: Team) {
  const file = async (title: string, priority: string, description = ''): Promise<string> => {
    const work = { backend: 'claude-code', machineId, repoUrl: REPO_URL, autoStart: false };
    return (await call('POST', '/issues', { orgId, title, priority, description, ...work })).id;
  };
  const draftIssueId = await file('Round refunds to cents', 'urgent', 'Half a cent gets lost on every refund.');
  await file('Show the fee on the receipt', 'low');
  const issueId = await file('Retry failed payouts', 'high', 'Sellers wait for their money when the bank is busy.');
  await call('POST', `/issues/${issueId}/run-now`);
  await until('the pull request', async () => (await call('GET', `/issues/${issueId}`)).status === 'in_review');
  const comments = [{ path: 'retry-policy.ts', line: 2, body: 'Are three enough?' }];
  await call('POST', `/issues/${issueId}/pull/review`, { verdict: 'comment', body: 'One question.', comments });
  return { issueId, draftIssueId };
}

async function addAutomations({ call, orgId, machineId }: Team) {
  async function addAndRun(name: string, prompt: string, status: string, more: object): Promise<string> {
    const agent = { backend: 'claude-code', modelId: 'auto', machineId, triggers: [{ kind: 'manual', enabled: true }] };
    const { id } = (await call('POST', '/automations', { orgId, name, prompt, ...agent, ...more })).automation;
    await call('POST', `/automations/${id}/run`, {});
    await until(`the run of ${name}`, async () => (await call('GET', `/automations/${id}`)).runs[0].status === status);
    return id;
  }
  // Switched off, so that the time of day is of no account.
  const weekly = {
    kind: 'schedule',
    enabled: false,
    rrule: 'FREQ=WEEKLY;BYDAY=FR;BYHOUR=16;BYMINUTE=0',
    timezone: 'UTC',
  };
  const [automationId, reportId] = await Promise.all([
    addAndRun('Morning triage', 'Go through the new issues in Linear.', 'awaiting_approval', { mode: 'approval' }),
    addAndRun('Weekly report', 'Sum up the week for the team.', 'completed', { mode: 'auto' }),
  ]);
  await call('POST', `/automations/${reportId}/triggers`, weekly);
  return { automationId, reportId };
}

async function addKnowledge({ app, call, orgId, machineId }: Team) {
  for (const [scope, kind, title, content] of [
    ['shared', 'decision', 'Pricing per seat', 'We decided on pricing of 12 euros a seat.'],
    ['shared', 'goal', 'Pay within a day', 'Every seller has their money a day after the sale.'],
    ['repo', 'constraint', 'Amounts are whole cents', 'No amount is ever stored as a fraction.'],
    ['user', 'note', 'Short answers', 'I like the result first and the reasons after it.'],
  ]) {
    const repoUrl = scope === 'repo' ? REPO_URL : null;
    await call('POST', `/brain/${orgId}/memories`, { scope, kind, title, content, repoUrl, pinned: kind === 'goal' });
  }
  const runbook = { orgId, title: 'Payout runbook', summary: 'What to do at night.', content: RUNBOOK };
  const { doc } = await call('POST', '/docs', runbook);
  const { skill } = await call('POST', `/skills?org=${orgId}`, {
    name: 'Careful review',
    description: 'Reads a change twice before it is merged.',
    visibility: 'workspace',
    categoryId: 'review',
    tags: ['review', 'money'],
    files: [
      { path: 'SKILL.md', content: '# Careful review\n\nRead the tests first, then the change.\n' },
      { path: 'checklist.md', content: '- Amounts are whole cents.\n' },
    ],
  });
  const goal = 'Why is the checkout slow, and what should we change first?';
  const { swarm } = await call('POST', '/swarms', { orgId, goal, backend: 'claude-code', machineId, autoStart: false });
  withStore(app, ({ db }) => fillBigSwarm(db, swarm.id, { cycles: 12, posts: 8, tasks: 5, agents: 7, findings: 4 }));

  const answer = await fetch(`${app.serverUrl}/api/ask-nuvra/${orgId}/ask`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${await tokenOf(app)}`, 'Content-Type': 'application/json' },
    body: JSON.stringify({ question: 'What did we decide about pricing?' }),
  });
  await answer.text();
  const [thread] = (await call('GET', `/ask-nuvra/${orgId}/threads`)).threads;
  return { docId: doc.id, skillId: skill.id, swarmId: swarm.id, threadId: thread.id };
}

async function fill(app: DesktopApp, github: StubGithub, trackerUrl: string, teammates: Teammate[]): Promise<Ids> {
  const call: Team['call'] = (method, path, body) => callAsPerson(app, method, path, body);
  const orgId: string = (await call('POST', '/orgs', { name: 'Acme' })).org.id;
  const ownerId: string = (await call('GET', `/orgs/${orgId}/members`)).members[0].userId;
  for (const [name, role] of Object.entries({ Designer: 'admin', Tester: 'member' })) {
    const person = addTeammate(app, name);
    teammates.push(person);
    const { code } = (await call('POST', `/orgs/${orgId}/invites`, { role })).invite;
    await person.call('POST', `/orgs/invites/${code}/join`);
  }
  await call('POST', '/workspace/github', { orgId, token: github.issueToken('owner') });
  const connection = { provider: 'linear', scope: 'personal', token: 'token-secret-0123456789', mcpUrl: trackerUrl };
  await call('POST', `/integrations/${orgId}/connections`, connection);
  await call('POST', '/machines/tokens', {
    kind: 'team',
    orgId,
    name: 'Build server',
    keyPolicy: 'machine',
    maxUses: 1,
  });

  const team = { app, call, orgId, ownerId, machineId: await onlineMachineId(app), designer: teammates[0]! };
  // In two rounds: the machine takes only so many runs at a time.
  const [rooms, issues] = await Promise.all([addRooms(team), addIssues(team)]);
  const [automations, knowledge] = await Promise.all([addAutomations(team), addKnowledge(team)]);
  await until('the last run to end', async () =>
    (await call('GET', '/machines')).machines.every(({ activeRuns }: { activeRuns: number }) => activeRuns === 0),
  );
  return { orgId, ...rooms, ...issues, ...automations, ...knowledge };
}

export type FullWorkspace = NonNullable<Awaited<ReturnType<typeof startFullWorkspace>>>;

/** Signed in as the owner, with the team chosen and no run under way. Null when the agent tools can't be installed. */
export async function startFullWorkspace() {
  const bin = await agentToolsBin();
  if (!bin) return null;
  const [model, github, linear] = await Promise.all([
    startStubModel(({ prompt }) => Object.entries(SCRIPTS).find(([words]) => prompt.includes(words))?.[1] ?? 'Done.'),
    startStubGithub(),
    startStubMcp([{ name: 'list_issues' }, { name: 'create_comment' }, { name: 'delete_issue' }]),
  ]);
  github.createRepository(REPOSITORY, FILES);
  const teammates: Teammate[] = [];
  let app: DesktopApp | undefined;
  async function close(): Promise<void> {
    for (const teammate of teammates) teammate.close();
    await app?.close();
    for (const standIn of [github, linear, model]) standIn.stop();
  }
  try {
    const prepare = (home: string) => writeToolWrappers(join(home, 'bin'), { github });
    app = await startAppWithTools(bin, model.url, prepare, { NUVRA_GITHUB_API: github.url });
    await signIn(app, { email: 'owner@example.com', name: 'Owner' });
    const ids = await fill(app, github, linear.url, teammates);
    const page = await app.page();
    await page.evaluate(`localStorage.setItem('plove:selectedWorkspace', '${ids.orgId}')`);
    return { app, page, ids, screens: screensOf(ids), model, github, teammates, close };
  } catch (error) {
    await close();
    throw error;
  }
}
