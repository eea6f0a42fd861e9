import { afterAll, beforeAll, expect, test } from 'vitest';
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
