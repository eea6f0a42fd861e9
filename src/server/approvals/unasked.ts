import { isEditTool } from '../../main/worker/events/edit-diffs';
import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';

/** The runs whose tool was told to ask before it acts, and whether it ever did. */
const asking = perServer(() => new Map<string, boolean>());

export const expectQuestions = (ctx: ServerContext, runId: string) => void asking(ctx).set(runId, false);
export const noteQuestion = (ctx: ServerContext, runId: string) => void asking(ctx).set(runId, true);
export const forgetQuestions = (ctx: ServerContext, runId: string) => void asking(ctx).delete(runId);

const SHELL_TOOL = /^(shell|bash|run_terminal_cmd|runterminalcmd|terminal|execute|command)(toolcall)?$/i;

export const actsUnasked = (agent: string): string =>
  `${agent} acts without asking: its tool on that machine has no check that could hold its edits and commands back. Update the tool there, or work with another one.`;

/** Whether a tool has acted without the question that it was told to ask. Said once for each run. */
export function actedUnasked(ctx: ServerContext, runId: string, tool: string): boolean {
  if (asking(ctx).get(runId) !== false || !(SHELL_TOOL.test(tool) || isEditTool(tool))) return false;
  asking(ctx).delete(runId);
  return true;
}
