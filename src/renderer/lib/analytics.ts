/** The moments that would be worth counting. The sink records nothing and sends nothing: no usage data leaves the machine. */

type Properties = Record<string, unknown>;

/**
 * The body is empty, so whatever is passed in is dropped; the leading underscores mark parameters
 * that are not read.
 */
export function track(_event: string, _properties?: Properties): void {}
export function identifyGroup(_group: { id: string; name?: string }): void {}
export function trackRoomAction(_action: string, _properties?: Properties): void {}
export function trackRoomEntered(_room: { orgId?: string; orgName?: string; agentCount: number }): void {}
export function trackSessionCreated(_session: {
  roomId: string;
  orgId?: string;
  controlMode: string;
  approvalMode: string;
  visibility?: string;
}): void {}

export function trackAgentAdded(_agent: {
  roomId: string;
  agentId: string;
  backend: string;
  runtime: string;
  authMode?: string;
  workspace?: string;
  orgId?: string;
}): void {}

/**
 * Reduces a length to a coarse range whose upper bounds are inclusive: 50 gives '1-50', 51 and 500
 * give '51-500', and 501 gives '500+'.
 */
function textLengthBucket(length: number): string {
  if (length <= 0) return 'empty';
  if (length <= 50) return '1-50';
  return length <= 500 ? '51-500' : '500+';
}

interface SentMessage {
  roomId: string;
  channel: 'space' | 'agent' | 'broadcast';
  agentId?: string;
  targetAgentIds?: string[];
  /**
   * The message is described by its length alone; its text has no field here.
   */
  textLength: number;
  attachmentCount: number;
  hasMemoryOverride: boolean;
  isHandoff: boolean;
}

/**
 * Renames the fields to snake case and hands them to `track`, which drops them. The object is
 * still built on each call, so `sent` must not be null. Without `targetAgentIds` the target count
 * is 0, the same as for an empty list.
 */
export const trackRoomPloveSent = (sent: SentMessage): void =>
  track('room_plove_sent', {
    room_id: sent.roomId,
    channel: sent.channel,
    agent_id: sent.agentId,
    target_agent_count: sent.targetAgentIds?.length ?? 0,
    text_length_bucket: textLengthBucket(sent.textLength),
    attachment_count: sent.attachmentCount,
    has_memory_override: sent.hasMemoryOverride,
    is_handoff: sent.isHandoff,
  });
