/*
 * Converts between stored issue pickup settings and the strings a form edits. pickupFormOf fills
 * gaps with defaults for display, and pickupSettingsOf parses the strings back when saving. The
 * delay is milliseconds in storage and minutes in the form.
 */
import { MINUTE_MS } from '../../../common/durations';
import { DEFAULT_PICKUP_DELAY_MS, type IssuePickupSettings } from '../../../common/issues';
import { parseCloudBackend } from '../../widgets/machines/agent-backends';

/** The numbers stay as typed until they are saved. */
export interface PickupForm {
  delayMinutes: string;
  autoStart: boolean;
  maxConcurrent: string;
  maxSpawnPerBatch: string;
  allowAgentSpawn: boolean;
  backend: string;
  modelId: string;
  machineId: string | null;
}

const DEFAULT_MAX_CONCURRENT = 2;
const DEFAULT_MAX_SPAWN = 10;

export const toMinutes = (ms: number) => Math.round(ms / MINUTE_MS);

/**
 * A blank string becomes 0 through Number, so it means no delay, while "abc" is NaN and takes the
 * default. Negative values pass through: "-1" gives -60000.
 */
function toMs(typed: string): number {
  const minutes = Number(typed);
  return Number.isFinite(minutes) ? Math.round(minutes * MINUTE_MS) : DEFAULT_PICKUP_DELAY_MS;
}

/** Minutes that were saved stay as they were `typed`: "0.5" would turn into "1", and into that at the next save. */
export const pickupFormOf = (settings: IssuePickupSettings | null, typed = ''): PickupForm => ({
  delayMinutes:
    typed && toMs(typed) === settings?.defaultPickupDelayMs
      ? typed
      : String(toMinutes(settings?.defaultPickupDelayMs ?? DEFAULT_PICKUP_DELAY_MS)),
  autoStart: settings?.autoStart ?? true,
  maxConcurrent: String(settings?.maxConcurrent ?? DEFAULT_MAX_CONCURRENT),
  maxSpawnPerBatch: String(settings?.maxSpawnPerBatch ?? DEFAULT_MAX_SPAWN),
  allowAgentSpawn: settings?.allowAgentSpawn ?? false,
  backend: settings?.backend || 'cursor',
  modelId: settings?.modelId || 'auto',
  machineId: settings?.machineId ?? null,
});

/**
 * With `||`, "0", blank and non-numeric counts all take the default, since 0 and NaN are both
 * falsy. A negative count is truthy and is kept.
 */
export const pickupSettingsOf = ({ delayMinutes, ...form }: PickupForm): IssuePickupSettings => ({
  ...form,
  defaultPickupDelayMs: toMs(delayMinutes),
  maxConcurrent: Number(form.maxConcurrent) || DEFAULT_MAX_CONCURRENT,
  maxSpawnPerBatch: Number(form.maxSpawnPerBatch) || DEFAULT_MAX_SPAWN,
  backend: parseCloudBackend(form.backend) ?? 'cursor',
});
