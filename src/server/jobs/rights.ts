import { isPersonalOrganizationId } from '../../common/workspaces';
import type { Database } from '../core/database';
import { forbidden } from '../core/failure';
import { machineById, mayUseMachine } from '../machines/machine';
import { roleIn } from '../workspaces/workspace-of';

/** A team's work runs on the team's machines and on a member's own; personal work on any that the person may use. */
export function mayRunJobsOn(db: Database, personId: string, orgId: string, machineId: string): boolean {
  const machine = machineById(db, machineId);
  if (!machine || machine.hosted_agent || !mayUseMachine(db, personId, machine)) return false;
  return !machine.org_id || machine.org_id === orgId || isPersonalOrganizationId(orgId);
}

export const notAMember = () => forbidden('Whoever started this is no longer a member of the workspace.');

/** Asked when work is set up, and again at each start. A null machine is this server. */
export function requireJobRights(db: Database, personId: string, orgId: string, machineId: string | null): void {
  if (!roleIn(db, orgId, personId)) throw notAMember();
  if (machineId === null || mayRunJobsOn(db, personId, orgId, machineId)) return;
  throw forbidden(
    machineById(db, machineId)
      ? 'Whoever starts this must be allowed to use its machine. Choose another place to run.'
      : 'That machine was removed. Choose another place to run.',
  );
}
