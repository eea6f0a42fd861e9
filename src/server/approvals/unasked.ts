import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';

/** The runs whose tool was told to ask before it acts, and whether it ever did. */
const asking = perServer(() => new Map<string, boolean>());

export const expectQuestions = (ctx: ServerContext, runId: string) => void asking(ctx).set(runId, false);
export const noteQuestion = (ctx: ServerContext, runId: string) => void asking(ctx).set(runId, true);
export const forgetQuestions = (ctx: ServerContext, runId: string) => void asking(ctx).delete(runId);

/** What every tool's check covers. More would end runs for calls that nothing asks about, such as Cursor's `createPlan`. */
const CHECKED_TOOL =
  /^(shell|bash|run_terminal_cmd|runterminalcmd|terminal|execute|command|edit|write|strreplace|searchreplace|search_replace|delete|applypatch|apply_patch)(toolcall)?$/i;

export const actsUnasked = (agent: string): string =>
  `${agent} acts without asking: its tool on that machine has no check that could hold its edits and commands back. Update the tool there, or work with another one.`;

/** Whether a tool has acted without the question that it was told to ask. Said once for each run. */
export function actedUnasked(ctx: ServerContext, runId: string, tool: string): boolean {
  if (asking(ctx).get(runId) !== false || !CHECKED_TOOL.test(tool)) return false;
  asking(ctx).delete(runId);
  return true;
}
