import { questionToArdix } from '../../../common/ask';
import { perMessage } from './per-message';

/**
 * Whether an agent gets what a person wrote in its chat: not a question to Ardix, nor a hand-off, of which the words also
 * stand where they were written.
 */
export const isForAgent = perMessage(({ role, content, senderUserId, space }) => {
  const isHandedOn = Boolean(senderUserId) && space?.origin === 'agent' && !space.handoff;
  return role === 'user' && !isHandedOn && questionToArdix(content) === null;
});
