import type { AutomationPatch } from '../../../../common/api/automations';
import type { Automation, AutomationPolicy } from '../../../../common/automations';
import type { AgentBackendKind } from '../../../../common/worker';
import { createStore, type Store } from '../../../lib/store';
import { parseToolScopes } from '../form/form-texts';
import type { FreshAgent } from '../form/fresh-agent-fields';

export interface SettingsForm
  extends Pick<Automation, 'name' | 'prompt' | 'mode' | 'actions'>,
    FreshAgent,
    AutomationPolicy {
  toolScopes: string;
}

/** Only the fields that the person has changed. All others show what is stored, whoever stored it meanwhile. */
export type SettingsEdits = Store<Partial<SettingsForm>>;

export const createSettingsEdits = (): SettingsEdits => createStore({});

export const storedForm = ({
  name,
  prompt,
  mode,
  actions,
  policy,
  toolScopes,
  ...runner
}: Automation): SettingsForm => ({
  name,
  prompt,
  mode,
  actions,
  ...policy,
  backend: runner.executorBackend,
  modelId: runner.executorModelId,
  machineId: runner.executorMachineId,
  toolScopes: toolScopes.join(', '),
});

/** The edits that differ from `form`. */
export function editsBeyond(edits: Partial<SettingsForm>, form: SettingsForm): Partial<SettingsForm> {
  const differs = (field: keyof SettingsForm) => JSON.stringify(edits[field]) !== JSON.stringify(form[field]);
  // A model belongs to its backend: the two are kept or dropped as one.
  const kept = (field: keyof SettingsForm) =>
    field === 'backend' || field === 'modelId' ? differs('backend') || differs('modelId') : differs(field);
  return Object.fromEntries(Object.entries(edits).filter(([field]) => kept(field as keyof SettingsForm)));
}

export function isDirty(form: SettingsForm, stored: SettingsForm): boolean {
  const trimmed = { ...form, name: form.name.trim(), toolScopes: form.toolScopes.trim() };
  return Object.keys(editsBeyond(trimmed, stored)).length > 0;
}

/** Throws a sentence for what is missing. */
export function patchOf({ maxRunsPerDay, approvalTtlHours, maxRunMinutes, ...form }: SettingsForm): AutomationPatch {
  if (!form.name.trim()) throw new Error('Name cannot be empty.');
  if (!form.prompt.trim()) throw new Error('Automation instructions cannot be empty.');
  return {
    ...form,
    name: form.name.trim(),
    backend: form.backend as AgentBackendKind,
    toolScopes: parseToolScopes(form.toolScopes),
    policy: { maxRunsPerDay, approvalTtlHours, maxRunMinutes },
  };
}
