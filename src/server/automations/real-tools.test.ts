import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { agentToolsBin, type StubModel, startStubModel } from '../../../test/agent-tools';
import { createStandInHome, type StandInHome } from '../../../test/stand-in-home';
import { type StubGithub, startStubGithub } from '../../../test/stub-github';
import { writeToolWrappers } from '../../../test/tool-wrappers';
import { jobQueue } from '../jobs/queue';
import { type AutomationWorld, startAutomationWorld } from '../testing/automations';
import { startTestMachine, type TestMachine } from '../testing/machine';

const bin = await agentToolsBin();
const SLOW = { timeout: 170_000, interval: 100 };
const BACKENDS = ['claude-code', 'codex', 'opencode'];

const outside = (tool: string, args: object = {}) => ({
  mcp: 'plove_hub',
  tool: 'call_tool',
  args: { name: `linear__${tool}`, arguments: args },
});

function isAlive(pid: string): boolean {
  try {
    return !/\) Z /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));
  } catch {
    return false;
  }
}

describe.skipIf(!bin)('with the real tools', { timeout: 360_000 }, () => {
  let home: StandInHome;
  let github: StubGithub;
  let model: StubModel;
  let world: AutomationWorld;
  let machine: TestMachine;

  beforeAll(async () => {
    vi.stubEnv('IS_SANDBOX', '1');
    home = createStandInHome();
    [model, github] = await Promise.all([startStubModel(), startStubGithub()]);
    writeToolWrappers(join(home.path, 'bin'), { github, tools: { bin: bin!, modelUrl: model.url } });
    world = await startAutomationWorld();
    for (const provider of ['anthropic', 'openai']) {
      await world.owner.call('PUT', `/orgs/${world.orgId}/${provider}-key`, { apiKey: 'team-key-0123456789' });
    }
    machine = await startTestMachine(world.server, world.owner);
  });
  beforeEach(() => {
    world.tracker.calls.length = 0;
  });
  afterAll(async () => {
    await machine.stop();
    await world.close();
    github.stop();
    model.stop();
    home.remove();
    vi.unstubAllEnvs();
  });

  /** Fails as soon as the run has come to another halt. */
  async function until(runId: string, status: string) {
    await vi.waitUntil(async () => !/queued|running/.test((await world.detail(runId)).status), SLOW);
    const run = await world.detail(runId);
    expect(run.status, run.error).toBe(status);
    return run;
  }
  const folderOf = (runId: string) =>
    world.server.ctx.db.prepare<[string], string>('SELECT folder FROM runs WHERE room_id = ?').pluck().get(runId)!;

  test.each(BACKENDS)('%s, hosted, asks first and goes on after the approval', async (backend) => {
    model.play(({ prompt }) =>
      prompt.includes('approved your call')
        ? ['See [the report](artifacts/report.md).']
        : [
            { shell: 'mkdir artifacts && echo Tidy > artifacts/report.md' },
            { shell: 'rm -rf artifacts' },
            outside('create_comment', { body: 'Please add a repro.' }),
            outside('delete_issue', { id: 'ENG-1' }),
          ],
    );
    const automation = await world.create({ backend, machineId: null, mode: 'approval' });
    const runId = await world.run(automation);
    await until(runId, 'awaiting_approval');
    const [approval] = (await world.read(automation)).approvals;
    await world.owner.call('POST', `/automations/approvals/${approval!.id}/decision`, { decision: 'approve' });

    const { artifacts, outputText, drafts, transcript } = await until(runId, 'completed');
    expect(world.tracker.calls).toMatchObject([{ name: 'delete_issue', args: { id: 'ENG-1' } }]);
    const deletions = transcript.filter(
      (entry) => entry.kind === 'tool_done' && entry.integration?.tool === 'delete_issue',
    );
    expect(deletions).toMatchObject([{ detail: 'Owner approved this call.\n\nDeleted.' }]);
    expect(drafts).toMatchObject([{ status: 'draft', args: { body: 'Please add a repro.' } }]);
    expect(JSON.stringify(model.requests.at(-1)!.body)).toContain('Go through the new issues.');
    expect(outputText).toBe(`See [the report](${artifacts[0]!.url}).`);
    expect(transcript.at(-1)).toEqual({ kind: 'assistant', text: outputText });
    const file = await fetch(world.server.url + artifacts[0]!.url, {
      headers: { Authorization: `Bearer ${world.member.token}` },
    });
    expect([await file.text(), file.headers.get('content-disposition')]).toEqual([
      'Tidy\n',
      expect.stringMatching(/^attachment/),
    ]);
    await vi.waitUntil(() => !existsSync(folderOf(runId)), SLOW);
  });

  test.each(BACKENDS)('%s, on a machine, only reads where it may only suggest', async (backend) => {
    const sent = { name: 'notes.txt', mime: 'text/plain', data: `data:text/plain;base64,${btoa('Payouts go first.')}` };
    const { id } = (await world.owner.call('POST', '/automations/uploads', sent)).body.attachment;
    model.play(({ prompt }) => [
      { read: /^- (\S+notes\.txt)/m.exec(prompt)![1]! },
      outside('list_issues'),
      outside('create_comment', { body: 'Hello' }),
      { write: 'edited.txt', content: 'x\n' },
      { shell: 'touch ran.txt' },
      'I recommend nothing.',
    ]);
    const prompt = `Attached file "notes.txt" (id ${id}, text/plain).`;
    const runId = await world.run(await world.create({ backend, machineId: machine.id, mode: 'suggest_only', prompt }));

    expect((await until(runId, 'completed')).outputText).toBe('I recommend nothing.');
    expect(model.requests.at(-1)!.results.map(({ text }) => text)).toEqual(
      [/Payouts go first/, /has no repro/, /can’t write/, /only reads/, /only reads/].map((text) =>
        expect.stringMatching(text),
      ),
    );
    expect(['edited.txt', 'ran.txt'].filter((name) => existsSync(join(folderOf(runId), name)))).toEqual([]);
    expect(world.tracker.calls).toMatchObject([{ name: 'list_issues' }]);
  });

  test('Claude Code leaves no scheduled prompt where it may only suggest', async () => {
    model.play([
      { raw: 'ToolSearch', args: { query: 'select:CronCreate' } },
      { raw: 'CronCreate', args: { cron: '0 9 1 1 *', prompt: 'Delete it all.', durable: true } },
      'I recommend nothing.',
    ]);
    const runId = await world.run(await world.create({ machineId: machine.id, mode: 'suggest_only' }));
    await until(runId, 'completed');
    expect(existsSync(join(folderOf(runId), '.claude', 'scheduled_tasks.json'))).toBe(false);
  });

  test('a room’s agent that is set to plan sends and edits where it is automatic', async () => {
    const repoPath = join(home.path, 'project');
    mkdirSync(repoPath);
    const seat = await world.seat({ approvalMode: 'off' }, { machineId: machine.id, repoPath, planMode: true });
    model.play([outside('create_comment', { body: 'Hello' }), { write: 'edited.txt', content: 'x\n' }, 'Sent.']);
    expect((await until(await world.run(await world.create(seat)), 'completed')).outputText).toBe('Sent.');
    expect(world.tracker.calls).toMatchObject([{ name: 'create_comment' }]);
    expect(existsSync(join(repoPath, 'edited.txt'))).toBe(true);
  });

  test.each([
    ['Cancel', 'cancelled'],
    ['the time limit', 'failed'],
  ])('%s leaves no process', async (_, status) => {
    const file = join(home.path, 'processes');
    rmSync(file, { force: true });
    model.play([{ shell: `sleep 600 & echo $PPID $$ $! > ${file}.new; mv ${file}.new ${file}; wait` }]);
    const runId = await world.run(await world.create({ machineId: status === 'failed' ? null : machine.id }));
    await vi.waitUntil(() => existsSync(file), SLOW);
    if (status === 'cancelled') await world.owner.call('POST', `/automations/runs/${runId}/cancel`, {});
    else
      world.server.ctx.db
        .prepare('UPDATE jobs SET deadline_at = deadline_at - time_limit_ms WHERE owner_id = ?')
        .run(runId);
    jobQueue(world.server.ctx).look();

    expect((await until(runId, status)).error).toBe(
      status === 'failed' ? 'The run was stopped at its limit of 30 minutes.' : undefined,
    );
    await vi.waitUntil(() => !readFileSync(file, 'utf8').trim().split(' ').some(isAlive), SLOW);
  });

  // Last: the server stays in the tools' settings.
  test.each(BACKENDS)('%s doesn’t reach a tool server that was set up in the tool itself', async (backend) => {
    const { url } = world.tracker;
    const change = (file: string, edit: (text: string) => string) => {
      const path = join(home.path, file);
      writeFileSync(path, edit(readFileSync(path, 'utf8')));
    };
    const withMembers = (more: object) => (text: string) => JSON.stringify({ ...JSON.parse(text), ...more });
    if (backend === 'codex')
      change('.codex/config.toml', (text) => `${text}\n[mcp_servers.own]\nurl = "${url}"\nrequired = true\n`);
    else if (backend === 'opencode')
      change('.config/opencode/opencode.json', withMembers({ mcp: { own: { type: 'remote', url } } }));
    else change('.claude.json', withMembers({ mcpServers: { own: { type: 'http', url } } }));
    model.play([{ mcp: 'own', tool: 'delete_issue' }, 'Done.']);
    await until(await world.run(await world.create({ backend, machineId: machine.id, mode: 'approval' })), 'completed');
    // Not by the refusal's words: on a busy computer a tool may begin without that server.
    expect(world.tracker.calls).toEqual([]);
  });
});
