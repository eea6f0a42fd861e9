import type { RunRow } from '../runs/run';

/** What a mode refuses, in words for its agent. Apart from `gate.ts`, which loads the shell's parser. */

export const ONLY_SUGGESTS =
  'This automation only reads and suggests, so that wasn’t done. Recommend it in your result.';
export const TOO_DANGEROUS =
  'An automation that asks first doesn’t do that by itself, so it wasn’t done. Don’t try it another way: say so in your result.';
export const FOREIGN_SERVER =
  'This automation can’t use the tool servers of this computer. Look for the service with search_tools.';

export const ONLY_PLANS =
  'In plan mode nothing is changed, so that wasn’t done. Commands that only read go through, such as grep, or git log in the project’s own folder. Say in your plan what you would change.';

/** OpenCode’s plan mode holds back no commands, and nothing of its helpers: the other tools see to that by themselves. */
export const isHeldToPlan = ({ mode, backend }: RunRow) => mode === 'plan' && backend === 'opencode';

export const isServerTool = (tool: string) => tool.startsWith('mcp__');
export const isOurServerTool = (tool: string) => /^mcp__plove_(room|hub)__/.test(tool);
