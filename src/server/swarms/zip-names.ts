const MAX_PART_BYTES = 200;
const DEVICE = /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i;

/** One step of a path as every file system takes it; empty for "." and "..". */
function safePart(part: string): string {
  const plain = part.normalize().replace(/[<>:"|?*\p{Cc}\p{Cf}\p{Cs}]/gu, '_');
  const { read } = new TextEncoder().encodeInto(plain, new Uint8Array(MAX_PART_BYTES));
  const name = plain.slice(0, read).replace(/^\s+|[\s.]+$/g, '');
  // Unpacked, a folder ".git" would bring settings that make git run commands.
  return DEVICE.test(name) || /^\.git$/i.test(name) ? `_${name}` : name;
}

const numbered = (name: string, count: number) =>
  count === 1 ? name : name.replace(/(?<=.)(\.[^.]*)?$/, ` (${count})$1`);

/** Gives each name that an agent chose a relative path of its own, also where letter case doesn't count. */
export function zipNamer(): (name: string) => string {
  const taken = new Map<string, 'file' | 'folder'>();
  return (name) => {
    const parts = name
      .replace(/^[a-z]:(?=[/\\])/i, '')
      .split(/[/\\]/)
      .map(safePart)
      .filter(Boolean);
    if (parts.length === 0) parts.push('file');
    let path = '';
    parts.forEach((part, at) => {
      const kind = at === parts.length - 1 ? 'file' : 'folder';
      for (let count = 1; ; count++) {
        const wanted = path + numbered(part, count);
        const key = wanted.toUpperCase().toLowerCase();
        if (taken.has(key) && (kind === 'file' || taken.get(key) === 'file')) continue;
        taken.set(key, kind);
        path = kind === 'file' ? wanted : `${wanted}/`;
        return;
      }
    });
    return path;
  };
}
