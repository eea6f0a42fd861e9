import { questionToArdix } from '../../../common/ask';
import { perMessage } from './per-message';

/** What the workspace's server does by itself when it is asked in an agent's chat. Other commands reach the agent. */
const SERVER_COMMAND = /^\s*\/(integrate|remember|status)(?![\w/-]|\.\w)/i;

/**
 * Whether an agent gets what a person wrote in its chat: not a question to Ardix, nor a hand-off, of which the words also
 * stand where they were written.
 */
export const isForAgent = perMessage(({ role, content, senderUserId, space }) => {
  const isHandedOn = Boolean(senderUserId) && space?.origin === 'agent' && !space.handoff;
  const isCommand = space?.origin !== 'space' && SERVER_COMMAND.test(content);
  return role === 'user' && !isHandedOn && !isCommand && questionToArdix(content) === null;
});
