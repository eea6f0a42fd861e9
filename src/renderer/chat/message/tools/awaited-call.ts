import { createContext, useContext } from 'react';
import type { ChatMessage, ToolApprovalRequest } from '../../../../common/chat';
import { commandIn, endOfPath } from './tool-call-entry';

/** What the chat's agents ask to be allowed. Only the calls that still run read it. */
export const PendingApprovalsContext = createContext<readonly ToolApprovalRequest[]>([]);

/** Tools ask before they name the call by its id, or by another one: so it is known by what it says. */
function isAbout(
  { agentId, toolName, detail, path }: ToolApprovalRequest,
  { agentId: caller, toolName: name = '', content }: ChatMessage,
): boolean {
  if (agentId !== caller || !content.trim()) return false;
  // A server's tool, which is asked about with its arguments.
  if (!path && detail.startsWith('{')) return name.endsWith(toolName) || content.includes(toolName);
  if (commandIn(content) === commandIn(detail)) return true;
  const file = endOfPath(content.trim()).replace(/^…/, '');
  return path.split(', ').some((each) => each.endsWith(file));
}

export const useIsAwaited = (message: ChatMessage): boolean =>
  useContext(PendingApprovalsContext).some((request) => isAbout(request, message));
