import type { ChatMessage } from './chat';
import type { RoomAgent } from './rooms';

/** The agent id that marks messages of a room's shared space channel. */
export const SPACE_CHANNEL_ID = 'space';
export const DOC_ATTACHMENT_MIME = 'application/x-nuvra-doc';
export const SKILL_ATTACHMENT_MIME = 'application/x-nuvra-skill';

export const isSpaceMessage = (message: Pick<ChatMessage, 'agentId'>): boolean => message.agentId === SPACE_CHANNEL_ID;
/** Tells of the room as a whole, such as who has changed its approvals: it stands in every agent's chat, but makes none. */
export const isRoomNote = ({
  role,
  agentId,
  senderName,
}: Pick<ChatMessage, 'role' | 'agentId' | 'senderName'>): boolean => role === 'system' && !agentId && !senderName;
export const isIntegratorAgent = (agent: Pick<RoomAgent, 'kind'>): boolean => agent.kind === 'integrator';
export const isFeatureAgent = (agent: Pick<RoomAgent, 'kind'>): boolean => !isIntegratorAgent(agent);
