import type { DesktopSettings } from '../common/desktop';
import { emitter } from '../platform/emitter';
import type { UserFiles } from './user-files';

const FILE = 'settings.json';

const DEFAULTS: DesktopSettings = {
  localAgentsEnabled: true,
  notifyApprovals: true,
  notifyReviews: true,
  notifyRuns: true,
  openAtLogin: false,
  runInBackground: true,
};

const BOOLEAN_KEYS = Object.keys(DEFAULTS) as (keyof DesktopSettings)[];

/** The given settings with those values of the patch that are known here and a boolean. */
function patched(settings: DesktopSettings, patch: unknown): DesktopSettings {
  const next = { ...settings };
  if (typeof patch !== 'object' || patch === null) return next;
  for (const key of BOOLEAN_KEYS) {
    const value = (patch as Partial<Record<keyof DesktopSettings, unknown>>)[key];
    if (typeof value === 'boolean') next[key] = value;
  }
  return next;
}

export type Settings = ReturnType<typeof createSettings>;

/** This computer's settings, read from their file once and written whole at each change. */
export function createSettings(files: UserFiles) {
  const events = emitter<{ changed: (settings: DesktopSettings) => void }>();
  let cache: DesktopSettings | null = null;

  function getSettings(): DesktopSettings {
    cache ??= patched(DEFAULTS, files.readJson(FILE));
    return cache;
  }

  function updateSettings(patch: unknown): DesktopSettings {
    const next = patched(getSettings(), patch);
    try {
      files.writeJson(FILE, next);
    } catch (cause) {
      throw new Error('The settings could not be saved on this computer.', { cause });
    }
    cache = next;
    events.emit('changed', next);
    return next;
  }

  return {
    getSettings,
    updateSettings,
    onSettingsChange: (listener: (settings: DesktopSettings) => void) => events.on('changed', listener),
  };
}
