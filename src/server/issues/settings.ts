import { DEFAULT_PICKUP_DELAY_MS, type IssuePickupSettings } from '../../common/issues';
import type { Person, ServerContext } from '../core/app';
import { storedOptions } from '../core/stored-options';
import { requireJobRights } from '../jobs/rights';
import { wakeJobs } from '../jobs/wake';

type Settings = Required<IssuePickupSettings>;

const stored = storedOptions<Settings>('issue_settings', 'settings', {
  defaultPickupDelayMs: DEFAULT_PICKUP_DELAY_MS,
  autoStart: true,
  maxConcurrent: 2,
  allowAgentSpawn: false,
  maxSpawnPerBatch: 10,
  backend: 'cursor',
  modelId: 'auto',
  machineId: null,
});
export const pickupSettings = stored.read;

export function savePickupSettings(ctx: ServerContext, person: Person, orgId: string, wanted: IssuePickupSettings) {
  const { db } = ctx;
  const machineId = wanted.machineId || null;
  // Another admin's computer may stay the default while this one changes the rest.
  if (machineId !== pickupSettings(db, orgId).machineId) requireJobRights(db, person.id, orgId, machineId);
  stored.save(db, orgId, { ...wanted, modelId: wanted.modelId || undefined, machineId });
  wakeJobs(ctx);
  return pickupSettings(db, orgId);
}
