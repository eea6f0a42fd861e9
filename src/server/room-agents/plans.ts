import type { Person, Workshop } from '../core/app';
import { conflict, notFound } from '../core/failure';
import { keepTogether } from '../core/transaction';
import { requireActive, requireRoomRole } from '../rooms/room';
import { seatOf } from '../rooms/seat';
import { runEngine } from '../runs/engine';
import { changeMessage, messageIn } from '../runs/messages';
import { requireFree, startAgent } from './messaging';

function pendingPlan({ db }: Workshop, roomId: string, messageId: string) {
  const plan = messageIn(db, roomId, messageId)?.message;
  if (!plan?.planStatus || !plan.agentId) throw notFound('That plan doesn’t exist any more.');
  if (plan.planStatus !== 'pending') throw conflict(`That plan was ${plan.planStatus} already.`);
  return { ...plan, agentId: plan.agentId };
}

/** Has the agent carry its plan out. */
export function approvePlan(shop: Workshop, person: Person, roomId: string, messageId: string): void {
  const plan = pendingPlan(shop, roomId, messageId);
  const access = requireRoomRole(shop.db, person, roomId, 'direct', plan.agentId);
  requireActive(access);
  const seat = seatOf(shop.db, roomId, plan.agentId);
  requireFree(seat);
  runEngine(shop).requireMachine(seat.machine_id);
  keepTogether(shop, () => {
    changeMessage(shop, messageId, { planStatus: 'approved' });
    startAgent(shop, person, access, seat, {
      prompt: `Your plan was approved. Carry it out now.\n\n${plan.content}`,
      mode: 'agent',
      details: {},
      focus: 'Carrying out its plan',
    });
  });
}

export function dismissPlan(shop: Workshop, person: Person, roomId: string, messageId: string): void {
  const plan = pendingPlan(shop, roomId, messageId);
  requireRoomRole(shop.db, person, roomId, 'direct', plan.agentId);
  changeMessage(shop, messageId, { planStatus: 'dismissed' });
}
