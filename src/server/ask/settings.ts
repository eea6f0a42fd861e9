/*
 * Reads and saves a workspace's options for questions, kept together in one column of
 * ask_settings, with defaults beside them.
 */
import type { AskSettingsPatch } from '../../common/api/ask';
import type { AskSettings } from '../../common/ask';
import type { Database } from '../core/database';
import { storedOptions } from '../core/stored-options';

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

const stored = storedOptions('ask_settings', 'options', DEFAULT_OPTIONS);
export const askOptionsOf = stored.read;

/**
 * Lays the patch over the current options, so fields that it leaves out keep their values: {
 * maxSources: 5 } changes that one alone.
 */
export const saveAskOptions = (db: Database, orgId: string, patch: AskSettingsPatch): void =>
  stored.save(db, orgId, { ...askOptionsOf(db, orgId), ...patch });
