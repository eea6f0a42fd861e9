import { readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { newId } from '../core/secrets';

/**
 * Runs never show Claude Code's first-run wizard, so in an agent's home it would come up in place of the conversation.
 * Whether to trust the folder and the key is still asked.
 */
export async function skipClaudeOnboarding(home: string): Promise<void> {
  const file = join(home, '.claude.json');
  let settings: Record<string, unknown> = {};
  try {
    settings = { ...JSON.parse(await readFile(file, 'utf8')) };
  } catch (error) {
    // A damaged file is the tool's to restore from its backups.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') return;
  }
  if (settings.hasCompletedOnboarding === true) return;
  // A run may read it at any moment.
  const next = `${file}.${newId('new_')}`;
  await writeFile(next, JSON.stringify({ ...settings, hasCompletedOnboarding: true }, null, 2), { mode: 0o600 });
  await rename(next, file);
}
