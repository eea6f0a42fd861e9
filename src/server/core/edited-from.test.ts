import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AutomationSnapshot } from '../../common/automations';
import { fingerprintsOf } from '../../common/fingerprint';
import { insertIssue } from '../issues/issue';
import { teamOf } from '../testing/integrations';
import { startTestServer, type TestPerson, type TestServer } from '../testing/server';

let server: TestServer;
let owner: TestPerson;
let orgId: string;
beforeAll(async () => {
  server = await startTestServer();
  owner = await server.person('Owner');
  orgId = await teamOf(owner);
});
afterAll(() => server?.close());

const files = [{ path: 'SKILL.md', content: 'One' }];
const skill = { name: 'Review', description: '', visibility: 'private', tags: ['a', 'b'], files };

/** How each is made and where it lies, the field that two people change, and what goes along with it. */
const KINDS: [string, () => Promise<string>, string, object][] = [
  [
    'skill',
    async () => `/skills/${(await owner.call('POST', `/skills?org=${orgId}`, skill)).body.skill.id}?org=${orgId}`,
    'name',
    skill,
  ],
  [
    'memory',
    async () => {
      const input = { scope: 'shared', kind: 'note', title: 'One', content: 'One' };
      return `/brain/${orgId}/memories/${(await owner.call('POST', `/brain/${orgId}/memories`, input)).body.memory.id}`;
    },
    'content',
    {},
  ],
  [
    'automation',
    async () => {
      const input = { orgId, prompt: 'One', mode: 'auto', backend: 'cursor', triggers: [] };
      return `/automations/${(await owner.call('POST', '/automations', input)).body.automation.id}`;
    },
    'prompt',
    {},
  ],
  [
    'issue',
    async () => {
      const agent = { backend: 'codex', model_id: 'auto', machine_id: null, pickup_delay_ms: null } as const;
      const place = { org_id: orgId, creator_id: owner.id, repo_url: '', starting_ref: '' };
      insertIssue(server.ctx.db, { id: 'i', title: 'i', description: '', priority: 'low', ...place, ...agent });
      return '/issues/i';
    },
    'writeupMd',
    {},
  ],
];

test.each(KINDS)(
  'a %s that somebody has saved since is changed only by those who know',
  async (kind, make, field, more) => {
    const path = await make();
    const read = async (): Promise<Record<string, unknown>> => {
      const { body } = await owner.call('GET', path);
      return body[kind] ?? body;
    };
    const save = async (text: string, known: object) => {
      const editedFrom = fingerprintsOf<Record<string, unknown>>({ ...known }, [field]);
      return (await owner.call('PATCH', path, { ...more, [field]: text, editedFrom })).status;
    };
    const first = await read();
    expect([await save('Theirs', first), await save('Mine', first), (await read())[field]]).toEqual([
      200,
      409,
      'Theirs',
    ]);
    expect([await save('Mine', await read()), (await read())[field]]).toEqual([200, 'Mine']);
  },
);

test('whoever changes one field leaves the one that a colleague has changed, and replaces none unseen', async () => {
  const goal = 'Find out why the tests take so long.';
  const trigger = { kind: 'schedule', rrule: 'FREQ=DAILY;BYHOUR=9;BYMINUTE=0', timezone: 'UTC' };
  const automation = { orgId, prompt: 'One', mode: 'auto', backend: 'cursor', triggers: [trigger] };
  const made = {
    swarm: (await owner.call('POST', '/swarms', { orgId, goal, autoStart: false })).body.swarm.id,
    automation: (await owner.call('POST', '/automations', automation)).body,
  };
  const triggerOf = ({ triggers: [first] }: AutomationSnapshot) => first!;
  const { id } = triggerOf(made.automation);
  const automationPath = `/automations/${made.automation.automation.id}`;
  const policyPath = `/integrations/${orgId}/policy`;
  const kinds = [
    [`/swarms/${made.swarm}`, `/swarms/${made.swarm}`, 'budgetUsd', 'budgetUsd', [60, 70], { maxWorkers: 2 }],
    [
      automationPath,
      `${automationPath}/triggers/${id}`,
      'scheduleTimezone',
      'timezone',
      ['Asia/Tokyo', 'Europe/Rome'],
      { misfirePolicy: 'run_once' },
    ],
    [policyPath, policyPath, 'blockedTools', 'blockedTools', [['a'], ['b']], { toolAllowlist: ['c'] }],
  ] as const;
  for (const [readPath, path, field, sent, [theirs, mine], other] of kinds) {
    const read = async () => {
      const { body } = await owner.call('GET', readPath);
      return body.triggers ? triggerOf(body) : (body.swarm ?? body.policy);
    };
    const known = await read();
    const save = async (changes: object, fields: string[]) =>
      (await owner.call('PATCH', path, { ...changes, editedFrom: fingerprintsOf(known, fields) })).status;
    const [otherField] = Object.keys(other);
    expect([
      await save({ [sent]: theirs }, [field]),
      await save({ [sent]: mine }, [field]),
      await save(other, [otherField!]),
    ]).toEqual([200, 409, 200]);
    expect(await read()).toMatchObject({ [field]: theirs, ...other });
  }
});
