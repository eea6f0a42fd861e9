import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { agentToolsBin } from '../../../test/agent-tools';
import type { PloveExtras } from '../../common/room-events';
import { enter, NEW_AGENT } from '../testing/room';
import { startToolWorld, type ToolWorld } from '../testing/tool-world';

const bin = await agentToolsBin();
const SLOW = { timeout: 170_000, interval: 50 };

const FOR_TWO = '@Patch shorten the README, @Bolt commit "your work"';

/** What people type, and what the agent reads where that isn't the same: the composer of a space writes Markdown. */
const MESSAGES: [sent: string, extras?: PloveExtras, typed?: string][] = [
  ['say "no tax"'],
  ['2'],
  ['-- "Total: $5" \\ `ls $HOME` 100%\n\n  indented,\tÄpfel und 表 👍\n'],
  ['"quoted as a whole"'],
  ['Mend src/**init**\\_\\_.py', { space: { origin: 'space' } }, 'Mend src/**init**__.py'],
  [
    FOR_TWO,
    { space: { origin: 'space' } },
    `${FOR_TWO}\n\nThis message names other agents too: do only your part. You are Bolt.`,
  ],
];

describe.skipIf(!bin)('with the real tools', () => {
  let world: ToolWorld;
  beforeAll(async () => {
    world = await startToolWorld(bin!);
  });
  afterAll(() => world.close());

  test.each(['claude-code', 'codex', 'opencode'])('%s reads each message as it was typed', async (backend) => {
    const { owner, orgId, home, model, computer } = world;
    const repoPath = join(home.path, backend);
    execFileSync('git', ['init', '-q', repoPath]);
    const roomId = (await owner.call('POST', '/rooms', { name: 'Letters', orgId, approvalMode: 'off' })).body.id;
    const seat = { ...NEW_AGENT, backend, machineId: computer.id, repoPath };
    const { id } = (await owner.call('POST', `/rooms/${roomId}/agents`, seat)).body;
    await owner.call('POST', `/rooms/${roomId}/agents`, { ...seat, label: 'Patch' });
    const window = await enter(owner, roomId);
    async function read(text: string, extras?: PloveExtras) {
      const answer = `Answer ${Math.random()}`;
      model.play(answer);
      await window.begin(id, text, extras);
      await vi.waitFor(() => expect([window.chat().at(-1), window.agents[0]!.status]).toEqual([answer, 'idle']), SLOW);
      return model.requests.at(-1)!.prompt;
    }
    await read('Hello');
    for (const [sent, extras, typed = sent] of MESSAGES) {
      const prompt = await read(sent, extras);
      // Beside it stands only who writes from where.
      expect(extras ? prompt.split(`\n\n${owner.name} wrote this`)[0] : prompt).toBe(typed);
    }
  });
});
