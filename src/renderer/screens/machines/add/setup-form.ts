import type { MachineTokenRequest } from '../../../../common/api/machines';
import type { Machine } from '../../../../common/workspaces';

export const MIN_FLEET = 2;
export const MAX_FLEET = 50;

/** What a person has chosen for the machine that they add. */
export interface SetupForm extends Pick<Machine, 'kind' | 'name' | 'visibility' | 'memberIds' | 'keyPolicy'> {
  fleet: boolean;
  fleetCount: number;
}

export const NEW_SETUP: SetupForm = {
  kind: 'personal',
  name: '',
  visibility: 'everyone',
  memberIds: [],
  keyPolicy: 'team_keys',
  fleet: false,
  fleetCount: 5,
};

export function setupRequest(form: SetupForm, orgId: string | null): MachineTokenRequest {
  const { kind, visibility, memberIds, keyPolicy } = form;
  const name = form.name.trim();
  const isTeam = kind === 'team';
  return {
    kind,
    orgId: isTeam ? orgId : null,
    ...(name && { name }),
    ...(isTeam && { visibility }),
    ...(isTeam && visibility === 'selected' && { memberIds }),
    keyPolicy,
    maxUses: form.fleet ? Math.min(MAX_FLEET, Math.max(MIN_FLEET, Math.round(form.fleetCount))) : 1,
  };
}
