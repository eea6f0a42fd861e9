// @ts-check
/** Makes OpenCode ask before each call. It lies beside the file of its run's gate. */
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { ask } from './ask.mjs';

/** Those of OpenCode that neither edit nor run anything, and ours, which have a check of their own. */
const HARMLESS =
  /^(plove_(room|hub)_.*|task|skill|list|lsp|question|invalid|batch|todo(read|write)|(web|code)search|webfetch|plan_\w+|StructuredOutput)$/;

const gateFile = join(dirname(fileURLToPath(import.meta.url)), 'gate.json');
const { coversServers } = JSON.parse(readFileSync(gateFile, 'utf8'));

/**
 * @public
 * @param {{ directory?: string }} [project]
 */
export const Gate = async ({ directory } = {}) => ({
  /** @type {(call: { tool: string, callID?: string }, given: { args: Record<string, unknown> }) => Promise<void>} */
  'tool.execute.before': async ({ tool, callID }, { args }) => {
    const isGated = /^(bash|shell|edit|multiedit|write|patch|apply_patch|read|grep|glob)$/.test(tool);
    // Those of servers have any name, as do the ones in the person's own folder of tools.
    const isForeign = coversServers && !HARMLESS.test(tool);
    if (!isGated && !isForeign) return;
    const { allow, reason } = await ask(gateFile, isGated ? tool : `mcp__${tool}`, args, directory, callID);
    if (!allow) throw new Error(reason);
  },
});
