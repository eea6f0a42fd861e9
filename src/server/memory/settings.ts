import { BRAIN_BOUNDS, type BrainOptions, type BrainSettings, type RoomAutoMemoryPolicy } from '../../common/memory';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { hashCode, keyHint, newCode } from '../core/secrets';
import { storedOptions } from '../core/stored-options';
import type { RoomRow } from '../rooms/room';
import { scopeIdOf, scopeOf, type Tag } from './tags';

interface SettingsRow {
  epoch: number;
  epoch_at: number;
  supermemory_key: string | null;
  webhook_secret: string | null;
  service_token_hash: string | null;
}

const stored = storedOptions<BrainOptions>('memory_settings', 'options', {
  dreamingMode: 'instant',
  autoMemory: 'auto',
  spaceCapture: false,
  archivePolicy: 'exclude',
  searchLimit: 8,
  searchThreshold: 0.25,
  budgetChars: 6000,
  includeProfiles: true,
  rerank: true,
  connectorsEnabled: false,
});
export const optionsOf = stored.read;

const rowOf = (db: Database, orgId: string) =>
  db.prepare<[string], SettingsRow>('SELECT * FROM memory_settings WHERE org_id = ?').get(orgId);

function save(db: Database, orgId: string, column: keyof SettingsRow, value: string | null): void {
  db.prepare(
    `INSERT INTO memory_settings (org_id, ${column}) VALUES (?, ?) ON CONFLICT DO UPDATE SET ${column} = excluded.${column}`,
  ).run(orgId, value);
}

/** Answers the names of those that changed. */
export function saveOptions(db: Database, orgId: string, patch: Partial<BrainOptions>): string[] {
  const before = optionsOf(db, orgId);
  const options = { ...before, ...patch };
  for (const name of Object.keys(BRAIN_BOUNDS) as (keyof typeof BRAIN_BOUNDS)[]) {
    const value = name === 'searchThreshold' ? options[name] : Math.round(options[name]);
    options[name] = Math.min(BRAIN_BOUNDS[name].max, Math.max(BRAIN_BOUNDS[name].min, value));
  }
  stored.save(db, orgId, options);
  return (Object.keys(options) as (keyof BrainOptions)[]).filter((name) => options[name] !== before[name]);
}

export function raiseEpoch(db: Database, orgId: string): void {
  db.prepare(
    `INSERT INTO memory_settings (org_id, epoch, epoch_at) VALUES (?, 1, ?)
     ON CONFLICT DO UPDATE SET epoch = epoch + 1, epoch_at = excluded.epoch_at`,
  ).run(orgId, Date.now());
}

function opened({ db, secrets }: ServerContext, orgId: string, column: 'supermemory_key' | 'webhook_secret') {
  const sealed = rowOf(db, orgId)?.[column];
  return sealed ? secrets.open(sealed) : null;
}

export const supermemoryKey = (ctx: ServerContext, orgId: string) => opened(ctx, orgId, 'supermemory_key');

export const saveSupermemoryKey = ({ db, secrets }: ServerContext, orgId: string, key: string | null) =>
  save(db, orgId, 'supermemory_key', key && secrets.seal(key));

export function settingsOf(ctx: ServerContext, orgId: string): BrainSettings {
  const row = rowOf(ctx.db, orgId);
  const key = supermemoryKey(ctx, orgId);
  return {
    ...optionsOf(ctx.db, orgId),
    // This server is a memory service itself.
    supermemoryConfigured: true,
    keySource: key ? 'org' : 'server',
    keyHint: key ? keyHint(key) : "this server's own store",
    epoch: row?.epoch ?? 0,
    epochUpdatedAt: row?.epoch_at ?? 0,
  };
}

export function webhookUrl(ctx: ServerContext, orgId: string): string {
  let secret = opened(ctx, orgId, 'webhook_secret');
  if (!secret) {
    secret = newCode();
    save(ctx.db, orgId, 'webhook_secret', ctx.secrets.seal(secret));
  }
  return `${ctx.serverUrl()}/api/brain/public/${orgId}/webhook/${secret}`;
}

export function isWebhookSecret(ctx: ServerContext, orgId: string, given: string): boolean {
  const secret = opened(ctx, orgId, 'webhook_secret');
  return secret !== null && hashCode(secret) === hashCode(given);
}

/** The one before stops working. */
export function rotateServiceToken(db: Database, orgId: string): string {
  const token = `plove_svc_${newCode()}`;
  save(db, orgId, 'service_token_hash', hashCode(token));
  return token;
}

export const hasServiceToken = (db: Database, orgId: string) => Boolean(rowOf(db, orgId)?.service_token_hash);

export const isServiceToken = (db: Database, orgId: string, given: unknown) =>
  typeof given === 'string' && rowOf(db, orgId)?.service_token_hash === hashCode(given);

const isRoomOff = (db: Database, roomId: string) =>
  db.prepare('SELECT 1 FROM rooms_without_auto_memory WHERE room_id = ?').get(roomId) !== undefined;

/** Says whether that changed anything. */
export const saveRoomPolicy = (db: Database, roomId: string, isOn: boolean): boolean =>
  db
    .prepare(
      isOn
        ? 'DELETE FROM rooms_without_auto_memory WHERE room_id = ?'
        : 'INSERT OR IGNORE INTO rooms_without_auto_memory VALUES (?)',
    )
    .run(roomId).changes > 0;

export function roomPolicy(db: Database, room: RoomRow): RoomAutoMemoryPolicy {
  const { autoMemory, spaceCapture } = optionsOf(db, room.org_id);
  const isOff = isRoomOff(db, room.id);
  return {
    policy: isOff ? 'off' : 'auto',
    orgPolicy: autoMemory,
    spaceCapture: spaceCapture && autoMemory === 'auto' && !isOff && room.visibility === 'team',
  };
}

/** Whether what happens in that place may be remembered without a person asking for it. */
export const remembersByItself = (db: Database, orgId: string, place: Tag): boolean =>
  optionsOf(db, orgId).autoMemory === 'auto' && !(scopeOf(place) === 'room' && isRoomOff(db, scopeIdOf(place)));
