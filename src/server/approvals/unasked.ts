import { isEditTool } from '../../main/worker/events/edit-diffs';
import type { Workshop } from '../core/app';
import { perServer } from '../core/per-server';

/** The runs whose tool was told to ask before it acts, and whether it ever did. */
const asking = perServer(() => new Map<string, boolean>());

export const expectQuestions = (shop: Workshop, runId: string) => void asking(shop).set(runId, false);
export const noteQuestion = (shop: Workshop, runId: string) => void asking(shop).set(runId, true);
export const forgetQuestions = (shop: Workshop, runId: string) => void asking(shop).delete(runId);

const SHELL_TOOL = /^(shell|bash|run_terminal_cmd|runterminalcmd|terminal|execute|command)(toolcall)?$/i;

/** Whether a tool has acted without the question that it was told to ask. Said once for each run. */
export function actedUnasked(shop: Workshop, runId: string, tool: string): boolean {
  if (asking(shop).get(runId) !== false || !(SHELL_TOOL.test(tool) || isEditTool(tool))) return false;
  asking(shop).delete(runId);
  return true;
}
