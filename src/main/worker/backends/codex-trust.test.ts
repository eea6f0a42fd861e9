import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { removeFolder } from '../../../../test/remove-folder';
import { codexHookTrust } from './codex-trust';

it('trusts the check anew after an update of Codex, which hashes it in another way', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'codex-'));
  onTestFinished(() => removeFolder(folder));
  const path = join(folder, 'codex');
  const settingOf = (version: string) => {
    const hook = { source: 'sessionFlags', key: 'ours', currentHash: `hash of ${version}` };
    const answer = JSON.stringify({ id: 2, result: { data: [{ hooks: [hook] }] } });
    const lines = [
      '#!/bin/sh',
      `[ "$1" = --version ] && echo codex-cli ${version} && exit`,
      `read -r hello; echo '{"id":1}'; read -r ready; read -r question; echo '${answer}'; read -r rest`,
    ];
    writeFileSync(path, lines.join('\n'), { mode: 0o755 });
    return codexHookTrust({ kind: 'codex', command: 'codex', path }, 'hooks', process.env);
  };
  expect(await settingOf('0.142.3')).toContain('hash of 0.142.3');
  expect(await settingOf('0.177.3')).toContain('hash of 0.177.3');
});
