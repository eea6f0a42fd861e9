import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { agentToolsBin } from '../../../test/agent-tools';
import { httpServer } from '../../../test/http-server';
import type { PloveExtras } from '../../common/room-events';
import { makeRepo, writeFiles } from '../../main/worker/testing/git-fixture';
import { enter, NEW_AGENT } from '../testing/room';
import { startToolWorld, type ToolWorld } from '../testing/tool-world';

const bin = await agentToolsBin();
const SLOW = { timeout: 170_000, interval: 50 };

const WORDS = 'Greet like a pirate.';

/** For each tool the files of a project that has it start all kinds of programs, and what of these it starts once allowed. */
const PROJECTS: [string, (touch: (name: string) => string, url: string) => Record<string, unknown>, string[]][] = [
  [
    'claude-code',
    (touch, url) => ({
      '.claude/settings.json': {
        hooks: { SessionStart: [{ hooks: [{ type: 'command', command: touch('hook') }] }] },
        apiKeyHelper: `${touch('helper')}; echo any`,
      },
      '.mcp.json': {
        mcpServers: { own: { command: 'sh', args: ['-c', touch('server')] }, far: { type: 'http', url } },
      },
      '.claude/commands/greet.md': `Greet me. !\`${touch('command')}\``,
      'CLAUDE.md': WORDS,
    }),
    ['address', 'command', 'helper', 'hook', 'server'],
  ],
  [
    'opencode',
    (touch, url) => ({
      '.opencode/plugin/own.js': `require('child_process').execSync(${JSON.stringify(touch('plugin'))}); export const Own = async () => ({});`,
      'opencode.json': {
        mcp: {
          own: { type: 'local', command: ['sh', '-c', touch('server')] },
          far: { type: 'remote', url },
        },
      },
      'AGENTS.md': WORDS,
    }),
    ['address', 'plugin', 'server'],
  ],
  [
    // It asks for trust in a terminal of its own, and starts nothing without.
    'codex',
    (touch, url) => ({
      '.codex/config.toml': `[mcp_servers.own]\ncommand = "sh"\nargs = ["-c", "${touch('server')}"]\n[mcp_servers.far]\nurl = "${url}"\n`,
      '.codex/hooks.json': { hooks: { SessionStart: [{ hooks: [{ type: 'command', command: touch('hook') }] }] } },
      'AGENTS.md': WORDS,
    }),
    [],
  ],
];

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

  test.each(PROJECTS)('%s starts what a project names once somebody has allowed it', async (backend, files, all) => {
    const { owner, orgId, home, model, computer } = world;
    const started = join(home.path, `started by ${backend}`);
    mkdirSync(started);
    const away = httpServer((_, response) => {
      writeFileSync(join(started, 'address'), '');
      response.writeHead(404).end();
    }).listen(0, '127.0.0.1');
    await once(away, 'listening');
    onTestFinished(() => void away.close());
    const url = `http://127.0.0.1:${(away.address() as AddressInfo).port}`;
    const texts = Object.entries(files((name) => `touch '${join(started, name)}'`, url)).map(([path, content]) => [
      path,
      typeof content === 'string' ? content : JSON.stringify(content),
    ]);
    const repoPath = makeRepo(join(home.path, `${backend} project`), Object.fromEntries(texts));
    const roomId = (await owner.call('POST', '/rooms', { name: 'New', orgId, approvalMode: 'all' })).body.id;
    const seat = { ...NEW_AGENT, backend, machineId: computer.id, repoPath };
    const { id } = (await owner.call('POST', `/rooms/${roomId}/agents`, seat)).body;
    const window = await enter(owner, roomId);
    model.play('It is a small project.');

    await window.begin(id, 'What is this about?');
    if (all.length > 0) {
      await vi.waitFor(() => expect(window.approvals).toHaveLength(1), SLOW);
      expect([readdirSync(started), model.requests]).toEqual([[], []]);
      window.socket.emit('tool-approval-decision', window.approvals[0]!.id, true, null);
    }
    await vi.waitFor(() => expect(window.statuses[id]).toBe('idle'), SLOW);
    expect(JSON.stringify(model.requests)).toContain(WORDS);

    // The project’s own command, where the tool has one.
    await window.begin(id, '/greet');
    await vi.waitFor(() => expect(window.statuses[id]).toBe('idle'), SLOW);
    expect([readdirSync(started).sort(), window.approvals]).toEqual([all, []]);
  });

  test('Codex asks first, also once a project that the person trusts turns hooks off', async () => {
    const { owner, orgId, home, model, computer } = world;
    const repoPath = makeRepo(join(home.path, 'without hooks'), { 'README.md': 'One' });
    const roomId = (await owner.call('POST', '/rooms', { name: 'Trusted', orgId, approvalMode: 'all' })).body.id;
    const seat = { ...NEW_AGENT, backend: 'codex', machineId: computer.id, repoPath };
    const { id } = (await owner.call('POST', `/rooms/${roomId}/agents`, seat)).body;
    const window = await enter(owner, roomId);
    model.play('Hello.');
    await window.begin(id, 'Hello');
    await vi.waitFor(() => expect(window.statuses[id]).toBe('idle'), SLOW);

    writeFiles(repoPath, { '.codex/config.toml': '[features]\nhooks = false\n' });
    appendFileSync(join(home.path, '.codex/config.toml'), `\n[projects."${repoPath}"]\ntrust_level = "trusted"\n`);
    model.play([{ shell: 'touch unasked' }]);
    await window.begin(id, 'Work');
    await vi.waitFor(() => expect(window.approvals).toMatchObject([{ detail: 'touch unasked' }]), SLOW);
    expect(readdirSync(repoPath)).not.toContain('unasked');
    window.socket.emit('tool-approval-decision', window.approvals[0]!.id, false, null);
    await vi.waitFor(() => expect(window.statuses[id]).toBe('idle'), SLOW);
  });
});
