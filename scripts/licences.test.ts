/*
 * Builds the licence text from the installed packages and looks up each dependency in it.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { licencesIn } from './licences.mjs';

test('every package that the app is built with comes with the text of its licence', () => {
  const root = join(import.meta.dirname, '..');
  const entries: string[] = licencesIn(root).split(/^-{80}$/m);
  const { dependencies } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  for (const [name, version] of Object.entries({ ...dependencies, tailwindcss: '' })) {
    const entry = entries.find((text) => text.includes(`\n${name} ${version}`));
    expect(entry?.length, name).toBeGreaterThan(400);
  }
});
