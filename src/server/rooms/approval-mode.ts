import { type ApprovalMode, approvalModeLabel, hasApprovals } from '../../common/approval-modes';
import type { Person, ServerContext } from '../core/app';
import { transaction } from '../core/transaction';
import { addMessage } from '../runs/messages';
import { type RoomRow, updateRoom } from './room';

/** Everybody relies on the mode, so a change stands in the chat with who made it. */
export function setApprovalMode(ctx: ServerContext, person: Person, room: RoomRow, mode: ApprovalMode): void {
  if (mode === room.approval_mode) return;
  transaction(ctx, () => {
    updateRoom(ctx.db, room.id, { approval_mode: mode });
    const content = `${person.name} set approvals to “${approvalModeLabel(mode)}”.`;
    addMessage(ctx, { roomId: room.id, role: 'system', content });
    ctx.events.emit('approvals-changed', room.id, !hasApprovals(room.approval_mode));
  });
}
