// @ts-check
/** Claude Code, Codex and Cursor start it for each call, which it reads from standard input. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { ask } from './ask.mjs';

const gateFile = process.argv[2] || process.env.PLOVE_GATE_FILE;
const call = JSON.parse(readFileSync(0, 'utf8'));
const forCursor = /^[a-z]/.test(call.hook_event_name);
/** In plain letters, since a shell on the way may know others by other codes. */
const print = (/** @type {object} */ answer) =>
  console.log(
    JSON.stringify(answer).replace(/[^ -~]/g, (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`),
  );

/** @param {string} gateFile */
async function decide(gateFile) {
  // Codex reports a patch twice when a command applies it; nobody is asked twice.
  const allowed = (/** @type {string} */ id) => join(dirname(gateFile), `allowed-${encodeURIComponent(id)}`);
  if (call.parent_tool_use_id && existsSync(allowed(call.parent_tool_use_id))) return { allow: true };
  const input = call.tool_input ?? { command: call.command };
  const answer = await ask(gateFile, call.tool_name || 'Shell', input, call.cwd, call.tool_use_id);
  if (answer.allow && call.tool_use_id) writeFileSync(allowed(call.tool_use_id), '');
  return answer;
}

// Without a gate this is somebody else's work in the same folder.
const { allow, reason } = gateFile ? await decide(gateFile) : { allow: true };
if (forCursor) {
  const permission = allow ? 'allow' : 'deny';
  print(allow ? { permission } : { permission, user_message: reason, agent_message: reason });
  process.exitCode = allow ? 0 : 2;
} else if (!allow) {
  const refusal = { permissionDecision: 'deny', permissionDecisionReason: reason };
  print({ hookSpecificOutput: { hookEventName: 'PreToolUse', ...refusal } });
}
