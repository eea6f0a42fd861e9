import { askRoom, isAllowedForSession, whyHeld } from '../approvals/approvals';
import type { ServerContext } from '../core/app';
import { roomById } from '../rooms/room';
import { holdAsDraft } from './drafts';
import { type AgentTool, type ToolCaller, toolPolicy } from './tools';

/** Why a call isn't carried out, in words for the agent. */
type Held = { answer: string };

/**
 * What every call of an agent to one of our tools passes: it goes through, becomes a draft, waits for a person, or is
 * refused, by the workspace's rule for outside services and by the room's approval mode.
 */
export async function passGate(
  ctx: ServerContext,
  caller: ToolCaller,
  tool: AgentTool,
  input: Record<string, unknown>,
  signal: AbortSignal,
  provider?: string,
): Promise<Held | null> {
  if (tool.effect === 'read' || tool.effect === 'proxy') return null;
  if (tool.effect === 'outside') {
    const rule = toolPolicy(ctx).externalWrites(caller.orgId);
    if (rule === 'disabled') {
      return {
        answer:
          'This workspace doesn’t let agents write to outside services. Tell the person what you would have sent.',
      };
    }
    if (rule === 'approval') {
      holdAsDraft(ctx, caller, provider ?? 'plove', tool, input);
      return {
        answer:
          'This waits as a draft until a person has reviewed and sent it. Nothing was sent yet; go on without it.',
      };
    }
  }
  // Other runs have no room whose people could be asked.
  const room = roomById(ctx.db, caller.roomId);
  const name = provider ? `${provider}__${tool.name}` : tool.name;
  if (!caller.run || room?.approval_mode !== 'all' || isAllowedForSession(ctx.db, room.id, name)) return null;
  const call = { toolName: name, detail: JSON.stringify(input, null, 2), path: '' };
  const outcome = await askRoom(ctx, caller.run, call, signal);
  return outcome === 'approved' ? null : { answer: whyHeld(outcome) };
}
