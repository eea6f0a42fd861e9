import { chmodSync, mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { writeFiles } from '../testing/git-fixture';
import { displayNameFromId, parseCodexModels, parseOpencodeModels } from './model-lists';
import { listModels } from './models';

const home = mkdtempSync(join(tmpdir(), 'nuvra-models-'));
const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});

/** Puts a stand-in for an agent tool where such tools install themselves. */
function install(tool: string, script: string): void {
  writeFiles(home, { [`.local/bin/${tool}`]: `#!/bin/sh\n${script}\n` });
  chmodSync(join(home, '.local/bin', tool), 0o755);
}

/** What the vendors' lists answer, by path. */
const answers = new Map<string, unknown>();
const vendors = createServer((request, response) => {
  const signedIn = request.headers['x-api-key'] === 'key' || request.headers.authorization === 'Bearer key';
  const answer = signedIn ? answers.get(request.url!) : undefined;
  response.writeHead(answer ? 200 : 401).end(JSON.stringify(answer ?? {}));
});

beforeAll(() => new Promise<void>((resolve) => vendors.listen(0, '127.0.0.1', resolve)));
beforeEach(() => {
  const url = `http://127.0.0.1:${(vendors.address() as AddressInfo).port}`;
  const settings = { HOME: home, PATH: '/usr/bin:/bin', ANTHROPIC_BASE_URL: url, OPENAI_BASE_URL: `${url}/v1` };
  for (const [name, value] of Object.entries(settings)) vi.stubEnv(name, value);
  for (const name of ['ANTHROPIC_API_KEY', 'OPENAI_API_KEY', 'CODEX_API_KEY']) vi.stubEnv(name, undefined);
});
afterEach(() => {
  rmSync(join(home, '.local'), { recursive: true, force: true });
  warn.mockClear();
  answers.clear();
});
afterAll(() => {
  vendors.close();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

const ids = async (backend: Parameters<typeof listModels>[0]) => (await listModels(backend)).map(({ id }) => id);

describe('listModels', () => {
  it('reads what Cursor prints, also when it fails afterwards', async () => {
    await expect(listModels('cursor')).rejects.toThrow(/^cursor CLI not found/);
    install('cursor', 'echo "Sign in first" >&2; exit 1');
    await expect(listModels('cursor')).rejects.toThrow('Sign in first');
    install(
      'cursor',
      `printf 'AVAILABLE models\\r\\n\\n\\033[1mauto\\033[0m - Auto\\ngpt-5 – GPT-5 (fast)\\nauto - Twice\\nTip: x\\n'; exit 2`,
    );
    expect(await listModels('cursor')).toEqual([
      { id: 'auto', displayName: 'Auto' },
      { id: 'gpt-5', displayName: 'GPT-5 (fast)' },
    ]);
    install('cursor', 'echo nothing to see');
    expect(await ids('cursor')).toEqual(['auto']);
  });

  it("adds Anthropic's live list to the fixed one, newest first", async () => {
    const fixed = ['auto', 'sonnet', 'opus', 'haiku', 'fable'];
    expect(await ids('claude-code')).toEqual(fixed);
    vi.stubEnv('ANTHROPIC_API_KEY', ' key ');
    expect(await ids('claude-code')).toEqual(fixed);
    expect(warn).toHaveBeenCalledWith(
      '[listModels] Anthropic catalog failed:',
      'Anthropic models request failed (401)',
    );
    answers.set('/v1/models?limit=200', {
      data: [
        { id: 'claude-undated' },
        { id: 'claude-old', created_at: '2024-01-01T00:00:00Z' },
        { id: 'claude-new-5', created_at: 1_767_000_000, display_name: ' New ' },
        { id: 'opus' },
      ],
    });
    expect((await listModels('claude-code')).slice(5)).toEqual([
      { id: 'claude-new-5', displayName: 'New' },
      { id: 'claude-old', displayName: 'Old' },
      { id: 'claude-undated', displayName: 'Undated' },
    ]);
  });

  it("puts Codex's own list before OpenAI's", async () => {
    expect(await ids('codex')).toEqual(['auto']);
    install(
      'codex',
      `[ "$3" = --bundled ] || exit 1
       echo 'warning: offline' >&2; echo '{"models": ["gpt-5", {"slug": "gpt-5-codex", "display_name": "Codex!"}]}'`,
    );
    vi.stubEnv('CODEX_API_KEY', 'key');
    const listed = ['whisper-1', 'gpt-4.1', 'gpt-5', 'o4-mini', 'gpt-5-codex', 'gpt-4o-audio', 'text-embedding-3'];
    answers.set('/v1/models', { data: listed.map((id) => ({ id })) });
    expect(await listModels('codex')).toMatchObject([
      { id: 'auto' },
      { id: 'gpt-5', displayName: 'Gpt 5' },
      { id: 'gpt-5-codex', displayName: 'Codex!' },
      { id: 'o4-mini', displayName: 'O4 Mini' },
      { id: 'gpt-4.1', displayName: 'Gpt 4.1' },
    ]);
  });

  it('asks OpenCode, and has a list without it', async () => {
    expect(await ids('opencode')).toHaveLength(5);
    expect(warn).not.toHaveBeenCalled();
    install('opencode', 'echo anthropic/claude-x; exit 1');
    expect(await listModels('opencode')).toEqual([
      { id: 'auto', displayName: 'Auto', description: 'CLI default' },
      { id: 'anthropic/claude-x', displayName: 'claude-x', description: 'Anthropic' },
    ]);
    install('opencode', 'exit 1');
    expect(await ids('opencode')).toHaveLength(5);
    expect(warn).toHaveBeenCalledOnce();
  });
});

it('reads model lists that are no JSON', () => {
  const codex = parseCodexModels('Models:\ngpt-5 | GPT-5\no3\ntext-embedding-3 - Embedding\ngpt-5-codex - gpt-5-codex');
  expect(codex.map(({ id, displayName }) => `${id}=${displayName}`)).toEqual([
    'gpt-5=GPT-5',
    'o3=O3',
    'gpt-5-codex=Gpt 5 Codex',
  ]);
  const opencode = parseOpencodeModels('a/b/c\n-x/y\na/b c\n/a\na/\nplain');
  expect(opencode).toEqual([{ id: 'a/b/c', displayName: 'b/c', description: 'A' }]);
  expect(displayNameFromId('claude-opus-4_1')).toBe('Opus 4 1');
});
