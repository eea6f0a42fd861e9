import { DEFAULT_PICKUP_DELAY_MS, type IssuePickupSettings } from '../../common/issues';
import type { Person, ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { requireJobRights } from '../jobs/rights';
import { wakeJobs } from '../jobs/wake';

type Settings = Required<IssuePickupSettings>;

const DEFAULTS: Settings = {
  defaultPickupDelayMs: DEFAULT_PICKUP_DELAY_MS,
  autoStart: true,
  maxConcurrent: 2,
  allowAgentSpawn: false,
  maxSpawnPerBatch: 10,
  backend: 'cursor',
  modelId: 'auto',
  machineId: null,
};

export function pickupSettings(db: Database, orgId: string): Settings {
  const stored = db
    .prepare<[string], string>('SELECT settings FROM issue_settings WHERE org_id = ?')
    .pluck()
    .get(orgId);
  return { ...DEFAULTS, ...JSON.parse(stored ?? '{}') };
}

export function savePickupSettings(ctx: ServerContext, person: Person, orgId: string, wanted: IssuePickupSettings) {
  const { db } = ctx;
  const machineId = wanted.machineId || null;
  // Another admin's computer may stay the default while this one changes the rest.
  if (machineId !== pickupSettings(db, orgId).machineId) requireJobRights(db, person.id, orgId, machineId);
  db.prepare('INSERT OR REPLACE INTO issue_settings (org_id, settings) VALUES (?, ?)').run(
    orgId,
    JSON.stringify({ ...wanted, modelId: wanted.modelId || undefined, machineId }),
  );
  wakeJobs(ctx);
  return pickupSettings(db, orgId);
}
