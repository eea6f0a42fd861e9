import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { removeFolder } from '../../../test/remove-folder';
import { nodeProgram } from './node-program';

test('a Node of Homebrew is named by the link that outlives its version', () => {
  const prefix = realpathSync(mkdtempSync(join(tmpdir(), 'nuvra-brew-')));
  const version = join(prefix, 'Cellar/node@22/22.1.0');
  mkdirSync(join(version, 'bin'), { recursive: true });
  writeFileSync(join(version, 'bin/node'), '');
  expect(nodeProgram(join(version, 'bin/node'))).toBe(join(version, 'bin/node'));
  mkdirSync(join(prefix, 'opt'));
  symlinkSync(version, join(prefix, 'opt/node@22'));
  expect(nodeProgram(join(version, 'bin/node'))).toBe(join(prefix, 'opt/node@22/bin/node'));
  expect(nodeProgram()).toBe(process.execPath);
  removeFolder(prefix);
});
