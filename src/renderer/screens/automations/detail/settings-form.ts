/*
 * Converts between a stored automation and the flat form that edits it. `storedForm` spreads the
 * policy limits and joins the tool scopes into one text; `patchOf` checks the required texts and
 * reverses both steps for the request.
 */
import type { AutomationPatch } from '../../../../common/api/automations';
import type { Automation, AutomationPolicy } from '../../../../common/automations';
import type { AgentBackendKind } from '../../../../common/worker';
import type { AgentBackendChoice } from '../../../widgets/machines/agent-backend-picker';
import { parseToolScopes } from '../form/form-texts';

export interface SettingsForm extends Pick<Automation, 'name' | 'prompt' | 'mode' | 'actions'>, AutomationPolicy {
  /** A model belongs to its backend: the two are changed as one. */
  agent: AgentBackendChoice;
  /** Null is the cloud. */
  machineId: string | null;
  /**
   * Edited as one text with commas: the scopes `a` and `b` become `a, b`, and `parseToolScopes`
   * splits them again.
   */
  toolScopes: string;
}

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
  agent: { backend: runner.executorBackend, modelId: runner.executorModelId },
  machineId: runner.executorMachineId,
  toolScopes: toolScopes.join(', '),
});

/** Throws a sentence for what is missing. */
export function patchOf(settings: SettingsForm): AutomationPatch {
  // The three limits are taken out by name so that they go under `policy`. A limit added to the
  // policy must be named here too, or it stays in `form` and lands at the top level of the patch.
  const { agent, maxRunsPerDay, approvalTtlHours, maxRunMinutes, ...form } = settings;
  if (!form.name.trim()) throw new Error('Name cannot be empty.');
  if (!form.prompt.trim()) throw new Error('Automation instructions cannot be empty.');
  return {
    ...form,
    name: form.name.trim(),
    backend: agent.backend as AgentBackendKind,
    modelId: agent.modelId,
    toolScopes: parseToolScopes(form.toolScopes),
    policy: { maxRunsPerDay, approvalTtlHours, maxRunMinutes },
  };
}
