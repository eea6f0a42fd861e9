import { mustAsk } from '../../common/approval-modes';
import { isAllowedForSession, type OutsideTool } from '../approvals/allowed-tools';
import { askRoom, forgetQuestion, type Question, whyHeld } from '../approvals/approvals';
import { ONLY_SUGGESTS } from '../approvals/modes';
import type { ServerContext } from '../core/app';
import { forbidden } from '../core/failure';
import { perServer } from '../core/per-server';
import { roomById } from '../rooms/room';
import { automationOf } from '../runs/automation-terms';
import type { RunRow } from '../runs/run';
import type { AgentTool, ToolCaller } from './tools';

/** Why a call isn't carried out, in words for the agent. */
type Held = { answer: string };

/** By its signal, what a call is known by when it comes again after a lost connection. */
export const questionOf = perServer(() => new WeakMap<AbortSignal, string>());

/** Shows a tool's call with its arguments to the run's room, and waits. */
export async function askAboutCall(
  ctx: ServerContext,
  run: RunRow,
  toolName: string,
  input: unknown,
  signal: AbortSignal,
  mustWait: Question['mustWait'],
  outside?: OutsideTool,
) {
  const question = questionOf(ctx).get(signal);
  const shown = { toolName, detail: JSON.stringify(input, null, 2), path: '', outside };
  const outcome = await askRoom(ctx, run, shown, signal, { id: question, comesBack: false, mustWait });
  // A yes is for one call. One that was away for too long may still come again, and asks anew.
  if (question && outcome !== 'expired') forgetQuestion(ctx.db, run.id, question);
  return outcome;
}

/** What changes something in the workspace waits for a person in a room that has every call approved. */
export async function passGate(
  ctx: ServerContext,
  { roomId, run }: ToolCaller,
  tool: AgentTool,
  input: Record<string, unknown>,
  signal: AbortSignal,
): Promise<Held | null> {
  if (tool.effect !== 'change') return null;
  if (automationOf(run)?.mode === 'suggest_only') throw forbidden(ONLY_SUGGESTS);
  const mustWait = () => {
    // Other runs have no room whose people could be asked.
    const room = roomById(ctx.db, roomId);
    return (
      room !== undefined && mustAsk(room.approval_mode, 'workspace') && !isAllowedForSession(ctx.db, room.id, tool.name)
    );
  };
  if (!run || !mustWait()) return null;
  const outcome = await askAboutCall(ctx, run, tool.name, input, signal, mustWait);
  return outcome === 'approved' ? null : { answer: whyHeld(outcome) };
}
