import {
  type Automation,
  type AutomationRun,
  type AutomationSnapshot,
  type AutomationTrigger,
  DEFAULT_AUTOMATION_POLICY,
} from '../../common/automations';

export const automation = (fields: Partial<Automation> = {}): Automation => ({
  id: 'a1',
  orgId: null,
  name: 'Triage',
  prompt: 'Answer new issues.',
  promptVersion: 1,
  mode: 'approval',
  enabled: true,
  notificationOnly: false,
  executorBackend: 'codex',
  executorModelId: 'auto',
  executorMachineId: null,
  toolScopes: [],
  policy: DEFAULT_AUTOMATION_POLICY,
  actions: [],
  updatedAt: 1,
  lastRunAt: null,
  ...fields,
});

export const trigger = (fields: Partial<AutomationTrigger> = {}): AutomationTrigger => ({
  id: 't1',
  kind: 'manual',
  enabled: true,
  config: {},
  nextRunAt: null,
  lastFiredAt: null,
  ...fields,
});

export const run = (fields: Partial<AutomationRun> = {}): AutomationRun => ({
  id: 'r1',
  status: 'completed',
  source: 'schedule',
  createdAt: 1000,
  startedAt: 1000,
  finishedAt: 2000,
  openDrafts: 0,
  executorBackend: 'codex',
  ...fields,
});

export const snapshot = (
  fields: Partial<Automation> = {},
  lists: Partial<AutomationSnapshot> = {},
): AutomationSnapshot => ({
  automation: automation(fields),
  triggers: [trigger()],
  runs: [],
  approvals: [],
  events: [],
  drafts: [],
  canManage: true,
  ...lists,
});
