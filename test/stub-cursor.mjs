// Plays Cursor's agent in a project: each argument is a command that it runs, a file that it writes ("> name"), or what
// happens beside it ("& command"). Before a call it asks the project's hooks, by Cursor's rule: if it doesn't know one entry
// of the file, none of them counts.
import { spawnSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { setTimeout } from 'node:timers/promises';

const HOOKS = '.cursor/hooks.json';
const EVENTS = /^(before(ShellExecution|ReadFile|SubmitPrompt)|(pre|post)ToolUse|after(ShellExecution|FileEdit)|stop)$/;

const isKnown = ([event, hooks]) => EVENTS.test(event) && hooks.every(({ command }) => typeof command === 'string');

function hooksFor(event) {
  try {
    const { version, hooks } = JSON.parse(readFileSync(HOOKS, 'utf8'));
    return version === 1 && Object.entries(hooks).every(isKnown) ? (hooks[event] ?? []) : [];
  } catch {
    return [];
  }
}

function isAllowed(event, call) {
  const input = JSON.stringify({ hook_event_name: event, cwd: process.cwd(), ...call });
  return hooksFor(event)
    .filter(({ matcher }) => !matcher || new RegExp(matcher).test(call.tool_name ?? call.command))
    .every(({ command }) => spawnSync('sh', ['-c', command], { input }).status === 0);
}

const print = (line) => console.log(JSON.stringify(line));

let calls = 0;
function call(name, args, event, asked, act) {
  const line = { type: 'tool_call', call_id: `call-${++calls}` };
  print({ ...line, subtype: 'started', tool_call: { [name]: { args } } });
  const isDone = isAllowed(event, asked);
  if (isDone) act();
  const result = isDone ? { success: {} } : { rejected: { reason: 'A hook said no.' } };
  print({ ...line, subtype: 'completed', tool_call: { [name]: { args, result } } });
}

for (const step of process.argv.slice(2)) {
  const words = step.replace(/^[&>] /, '');
  if (step.startsWith('&')) {
    spawnSync('sh', ['-c', words]);
    // The hooks are read anew whenever they change, and a model thinks for longer than it takes to mend them.
    while (hooksFor('preToolUse').length === 0) await setTimeout(20);
  } else if (step.startsWith('>')) {
    const args = { path: words, fileText: 'text' };
    const asked = { tool_name: 'Write', tool_input: { file_path: words, content: 'text' } };
    call('writeToolCall', args, 'preToolUse', asked, () => writeFileSync(words, 'text'));
  } else {
    call('shellToolCall', { command: words }, 'beforeShellExecution', { command: words }, () =>
      spawnSync('sh', ['-c', words]),
    );
  }
}
print({ type: 'result', subtype: 'success', is_error: false, result: 'Done' });
