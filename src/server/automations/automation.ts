import type { AutomationMode } from '../../common/automations';
import type { AgentBackendKind } from '../../common/worker';
import { isPersonalOrganizationId } from '../../common/workspaces';
import type { Database } from '../core/database';
import { updateRow } from '../core/update-row';

/** What people set. A run keeps them as they were when it began. */
export interface Settings {
  notification_only: number;
  name: string;
  prompt: string;
  mode: AutomationMode;
  backend: AgentBackendKind;
  model_id: string;
  machine_id: string | null;
  room_id: string | null;
  agent_id: string | null;
  tool_scopes: string;
  max_runs_per_day: number;
  approval_ttl_hours: number;
  max_run_minutes: number;
  actions: string;
}

export interface AutomationRow extends Settings {
  id: string;
  org_id: string;
  owner_id: string;
  actor_id: string;
  /** Who last had the instructions, the other settings, and what its posts say before them; '' for an agent. */
  prompt_by: string;
  settings_by: string;
  actions_by: string;
  is_orphaned: number;
  is_deleted: number;
  enabled: number;
  timezone: string | null;
  prompt_version: number;
  updated_at: number;
}

export const automationById = (db: Database, id: string) =>
  db.prepare<[string], AutomationRow>('SELECT * FROM automations WHERE id = ? AND is_deleted = 0').get(id);

/** Newest first. */
export const automationsIn = (db: Database, orgId: string) =>
  db
    .prepare<[string], AutomationRow>(
      'SELECT * FROM automations WHERE org_id = ? AND is_deleted = 0 ORDER BY rowid DESC',
    )
    .all(orgId);

export const updateAutomation = (db: Database, id: string, changes: Partial<AutomationRow>) =>
  updateRow(db, 'automations', id, changes);

export const automationPath = (id: string, query?: Record<string, string>) =>
  `/automations/${id}${query ? `?${new URLSearchParams(query)}` : ''}`;

/** Where a team's alert rules stand together, each with its form and what it has sent. They have no page of their own. */
export const rulesPath = (orgId: string) =>
  `/integrations?${new URLSearchParams({ org: orgId, tab: 'notifications' })}`;

/** Where a person finds it. */
export const placeOf = (
  { id, org_id, notification_only }: Pick<AutomationRow, 'id' | 'org_id' | 'notification_only'>,
  query?: Record<string, string>,
) => (notification_only === 1 && !isPersonalOrganizationId(org_id) ? rulesPath(org_id) : automationPath(id, query));
