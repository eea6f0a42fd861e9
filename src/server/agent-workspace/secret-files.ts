import { isSecret } from '../approvals/commands/paths';
import type { RoomAccess } from '../rooms/room';

type Reader = Pick<RoomAccess, 'role' | 'canManage'>;

export const WITHHELD = 'Viewers can’t open files that hold keys.';

/** Whoever may work in an agent's folder gets at them anyway. */
export const onlyLooks = ({ role, canManage }: Reader) => role === 'viewer' && !canManage;

export const isWithheld = (reader: Reader, path: string): boolean =>
  onlyLooks(reader) && isSecret(path, { cwd: '/', home: '/', repository: '' });

/** A diff as that person may read it: of a file that they can't open, the reason stands in place of its lines. */
export function readableDiff(reader: Reader, diff: string): string {
  if (!onlyLooks(reader)) return diff;
  const files = diff.split(/(?<=\n)(?=diff --)/).map((file) => {
    const [header = '', ...hunks] = file.split('\n@@');
    // Its lines end with names, the former one of a moved file too. Git puts unusual ones in quotes.
    const names = header.replace(/["\\\t]/g, '').split('\n');
    if (hunks.length === 0 || !names.some((name) => isWithheld(reader, name))) return file;
    return `${header}\n@@ -0,0 +0,0 @@ ${WITHHELD}\n`;
  });
  return files.join('');
}
