import type { Database } from '../core/database';
import { badInput } from '../core/failure';
import { hashCode } from '../core/secrets';

const FORMS = [
  /^(?:https?|ssh|git|git\+ssh):\/\/(?:[^/]*@)?([\w.-]+)(?::\d+)?\/(.+)$/i,
  /^(?:[\w.-]+@)?([\w-]+\.[\w.-]+):\/?(.+)$/,
  /^[\w.-]+@([\w-]+):\/?(.+)$/,
  /^([\w-]+\.[\w.-]+)\/(.+\/.+)$/,
];

/** "host/owner/name" of every way of writing a repository's address, or null when it is none. */
export function addressOf(url: string): string | null {
  const text = url.trim().replace(/[?#].*/s, '');
  const [, written, rest] = FORMS.map((form) => form.exec(text)).find(Boolean) ?? [];
  const path = rest?.replace(/(\.git)?\/?$/i, '');
  if (!written || !path || !/^[\p{L}\p{N}_.~%/-]+$/u.test(path)) return null;
  const host = written.toLowerCase().replace(/^www\./, '');
  if (host !== 'github.com') return `${host}/${path}`;
  // People paste the address of a page within the repository.
  const [owner, name] = path.split('/');
  return name ? `${host}/${owner}/${name}` : null;
}

export const keyByAddress = (db: Database, orgId: string, address: string) =>
  db
    .prepare<object[], string>(
      `SELECT key FROM memory_repos WHERE org_id = @orgId AND address = @address
       UNION ALL SELECT key FROM former_repo_addresses WHERE org_id = @orgId AND address = @address`,
    )
    .pluck()
    .get({ orgId, address });

/** The key of the repository at that address, which is recorded on its first use. Null when the address is none. */
export function repoKeyFor(db: Database, orgId: string, url: string | null | undefined): string | null {
  const address = url && addressOf(url);
  if (!address) return null;
  const known = keyByAddress(db, orgId, address);
  if (known) return known;
  const plain = address.toLowerCase().replace(/[^a-z0-9]+/g, '-');
  const claim = db.prepare(
    `INSERT INTO memory_repos (org_id, key, address) VALUES (?, ?, ?)
     ON CONFLICT (org_id, key) DO UPDATE SET address = excluded.address WHERE address IS NULL`,
  );
  // "team/a-b" and "team-a/b" give the same key: the second to come gets another.
  return [plain, `${plain}-${hashCode(address.toLowerCase()).slice(0, 12)}`].find(
    (key) => claim.run(orgId, key, address).changes > 0,
  )!;
}

/** For a memory in a repository's scope, which is named by its key or by its address. */
export function requireRepoKey(db: Database, orgId: string, key?: string | null, url?: string | null): string {
  if (key && /^[a-z0-9]+(-[a-z0-9]*)+$/.test(key)) {
    db.prepare('INSERT OR IGNORE INTO memory_repos (org_id, key) VALUES (?, ?)').run(orgId, key);
    return key;
  }
  const found = repoKeyFor(db, orgId, key || url);
  if (!found) throw badInput('That is no repository’s address. It looks like https://github.com/org/repo.');
  return found;
}

/** The key that a filter means by a key or an address. */
export function repoKeyIn(db: Database, orgId: string, keyOrUrl: string): string {
  const address = addressOf(keyOrUrl);
  return (address && keyByAddress(db, orgId, address)) ?? keyOrUrl;
}

export const repoAddress = (db: Database, orgId: string, key: string) =>
  db
    .prepare<string[], string | null>('SELECT address FROM memory_repos WHERE org_id = ? AND key = ?')
    .pluck()
    .get(orgId, key) ?? undefined;
