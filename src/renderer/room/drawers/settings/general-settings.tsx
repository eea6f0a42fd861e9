/*
 * Shows what a room is and who may act in it: a summary card, the two mode selects and the
 * transcript export. Everything displayed comes from the room context, and changes go back through
 * its handlers, so no mode is held here as a draft. A person who can't manage the room sees the
 * same selects, disabled, with a note that says why.
 */
import { Download, Lock, MousePointer2, ShieldCheck } from 'lucide-react';
import {
  APPROVAL_MODES,
  approvalModeDescription,
  approvalModeLabel,
  approvalModeOption,
} from '../../../../common/approval-modes';
import type { AgentRuntime } from '../../../../common/rooms';
import { Banner } from '../../../kit/banner';
import { Chip } from '../../../kit/chip';
import { Choice } from '../../../kit/choice';
import { SELECT_CLASS, SettingsAction, SettingsRow, SettingsSection } from '../../../kit/settings-rows';
import { useRoomContext } from '../../context/room-context';
import { controlModeDescription, controlModeLabel, roomRoleLabel } from '../../context/room-roles';

/**
 * Pairs of value and label for the select. A mode missing from this list has no option of its own,
 * which is why the select also gets a label for the current mode through `empty`.
 */
const CONTROL_MODES = (['open', 'driver', 'host'] as const).map((mode) => [mode, controlModeLabel(mode)] as const);
const APPROVAL_GATES = APPROVAL_MODES.map((mode) => [mode, approvalModeOption(mode)] as const);

/**
 * Expects the list to name each runtime once: two entries are called mixed without being compared.
 * So [] gives "No agents yet", ['cloud'] gives "Cloud" and ['cloud', 'local'] gives "Mixed
 * runtimes".
 */
function runtimeSummary(runtimes: AgentRuntime[]): string {
  if (runtimes.length === 0) return 'No agents yet';
  if (runtimes.length > 1) return 'Mixed runtimes';
  return runtimes[0] === 'cloud' ? 'Cloud' : 'Local';
}

export function GeneralSettings() {
  const room = useRoomContext();
  const { canManage, controlMode, approvalMode } = room;
  const runtimes = room.roomInfo?.agentRuntimes ?? [];
  // One local agent among several is enough for the warning: ['cloud', 'local'] gives true
  // although the chip says "Mixed runtimes". With no agents listed yet, the room's own runtime
  // decides.
  const isLocal = runtimes.length > 0 ? runtimes.includes('local') : room.runtime === 'local';
  // The room's id stands in for a name that is missing or empty. Each select is locked by its own
  // saving flag, so saving the control mode leaves the approval gates usable. `empty` carries the
  // text for a mode that the options don't know, so that it isn't shown as one of the known modes.
  return (
    <>
      <div className="flex flex-col gap-2">
        <div className="rounded-lg border border-line bg-page px-3.5 py-3">
          <p className="font-semibold wrap-anywhere text-ink">{room.roomInfo?.name || room.roomId}</p>
          <div className="mt-2 flex flex-wrap gap-1.5">
            <Chip>You: {roomRoleLabel(room.myRole)}</Chip>
            <Chip>{runtimeSummary(runtimes)}</Chip>
            <Chip>{controlModeLabel(controlMode)}</Chip>
            <Chip>{approvalModeLabel(approvalMode)}</Chip>
          </div>
        </div>
        {isLocal && (
          <Banner tone="warning">
            Local agents can do what the owner of their computer can. Invite viewers for watch-only access.
          </Banner>
        )}
      </div>
      <SettingsSection
        title="Who can act"
        description={!canManage && 'Only the host or a team admin can change these.'}
      >
        <SettingsRow
          icon={MousePointer2}
          title="Control mode"
          description={controlModeDescription(controlMode)}
          control={
            <Choice
              aria-label="Control mode"
              className={SELECT_CLASS}
              value={controlMode}
              options={CONTROL_MODES}
              empty={controlModeLabel(controlMode)}
              disabled={!canManage || room.savingControlMode}
              onChange={room.handleControlModeChange}
            />
          }
        />
        <SettingsRow
          icon={ShieldCheck}
          title="Approval gates"
          description={approvalModeDescription(approvalMode)}
          control={
            <Choice
              aria-label="Approval gates"
              className={SELECT_CLASS}
              value={approvalMode}
              options={APPROVAL_GATES}
              empty={approvalModeOption(approvalMode)}
              disabled={!canManage || room.savingApprovalMode}
              onChange={room.handleApprovalModeChange}
            />
          }
        />
        {!canManage && (
          <p className="flex items-center gap-1.5 text-sm text-muted">
            <Lock size={12} />
            Read-only for your role
          </p>
        )}
      </SettingsSection>
      <SettingsSection title="Transcript">
        <SettingsAction
          icon={Download}
          title={room.exporting ? 'Exporting…' : 'Export transcript'}
          description="Download every message in this session as Markdown"
          disabled={room.exporting}
          onClick={room.handleExport}
        />
      </SettingsSection>
    </>
  );
}
