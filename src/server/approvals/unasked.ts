import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';

/** The runs whose tool was told to ask before it acts, and whether it ever did. */
const gateCalls = perServer(() => new Map<string, boolean>());

export const expectGateCall = (ctx: ServerContext, runId: string) => void gateCalls(ctx).set(runId, false);
export const noteGateCall = (ctx: ServerContext, runId: string) => void gateCalls(ctx).set(runId, true);
export const forgetGateCalls = (ctx: ServerContext, runId: string) => void gateCalls(ctx).delete(runId);

/** What every tool's check covers. More would end runs for calls that nothing asks about, such as Cursor's `createPlan`. */
const CHECKED_TOOL =
  /^(shell|bash|run_terminal_cmd|runterminalcmd|terminal|execute|command|edit|write|strreplace|searchreplace|search_replace|delete|applypatch|apply_patch)(toolcall)?$/i;

export const actsUnasked = (agent: string): string =>
  `${agent} acts without asking: its tool on that machine has no check that could hold its edits and commands back. Update the tool there, or work with another one.`;

/** Whether a tool has acted without asking first, as it was told to. Said once for each run. */
export function actedUnasked(ctx: ServerContext, runId: string, tool: string): boolean {
  if (gateCalls(ctx).get(runId) !== false || !CHECKED_TOOL.test(tool)) return false;
  gateCalls(ctx).delete(runId);
  return true;
}
