import type { AskSettingsPatch } from '../../common/api/ask';
import type { AskSettings } from '../../common/ask';
import type { Database } from '../core/database';

export type AskOptions = Omit<AskSettings, 'provider'>;

export const DEFAULT_OPTIONS: AskOptions = {
  enabled: true,
  includeRooms: true,
  includePrivateRooms: false,
  includeIntegrations: false,
  maxSources: 8,
  retentionDays: 90,
  dailyLimitOverride: null,
};

export function askOptionsOf(db: Database, orgId: string): AskOptions {
  const stored = db.prepare<[string], string>('SELECT options FROM ask_settings WHERE org_id = ?').pluck().get(orgId);
  return { ...DEFAULT_OPTIONS, ...JSON.parse(stored ?? '{}') };
}

export function saveAskOptions(db: Database, orgId: string, patch: AskSettingsPatch): void {
  const options = JSON.stringify({ ...askOptionsOf(db, orgId), ...patch });
  db.prepare('INSERT OR REPLACE INTO ask_settings (org_id, options) VALUES (?, ?)').run(orgId, options);
}
