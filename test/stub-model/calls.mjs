// A script's calls in the terms of each agent tool.
import { resolve } from 'node:path';

/**
 * A single-quoted shell word can't hold a quote, so each one closes the word, adds an escaped
 * quote and opens it again: it's becomes 'it'\''s'.
 */
const quoted = (text) => `'${text.replaceAll("'", "'\\''")}'`;
/**
 * One closing newline goes first, as the pattern would otherwise match after it too and add a line
 * with only the mark. With "+", "a\nb\n" becomes "+a\n+b".
 */
const marked = (mark, text) => text.replace(/\n$/, '').replace(/^/gm, mark);

const claudeCode = {
  shell: (command) => ({ name: 'Bash', args: { command, description: 'Run a command' } }),
  read: (file_path) => ({ name: 'Read', args: { file_path } }),
  write: (file_path, content) => ({ name: 'Write', args: { file_path, content } }),
  edit: (file_path, old_string, new_string) => ({ name: 'Edit', args: { file_path, old_string, new_string } }),
  todos: (todos) => ({
    name: 'TodoWrite',
    args: { todos: todos.map(({ text, status }) => ({ content: text, activeForm: text, status })) },
  }),
  mcp: (server, tool, args) => ({ name: `mcp__${server}__${tool}`, args }),
  help: (prompt) => ({ name: 'Agent', args: { description: 'Help', prompt, subagent_type: 'general-purpose' } }),
};

const openCode = {
  shell: (command) => ({ name: 'bash', args: { command, description: 'Run a command' } }),
  read: (filePath) => ({ name: 'read', args: { filePath } }),
  write: (filePath, content) => ({ name: 'write', args: { filePath, content } }),
  edit: (filePath, oldString, newString) => ({ name: 'edit', args: { filePath, oldString, newString } }),
  todos: (todos) => ({
    name: 'todowrite',
    args: { todos: todos.map(({ text, status }) => ({ content: text, status, priority: 'medium' })) },
  }),
  mcp: (server, tool, args) => ({ name: `${server}_${tool}`, args }),
  help: (prompt) => ({ name: 'task', args: { description: 'Help', prompt, subagent_type: 'general' } }),
};

/** What Codex offers depends on the model that it is set to. */
function codex({ tools, cwd: workdir }) {
  const shell = (command) =>
    tools.includes('shell_command')
      ? { name: 'shell_command', args: { command, workdir } }
      : { name: 'exec_command', args: { cmd: command, workdir } };
  // Where apply_patch is on offer the patch is the bare string, which the Responses writer sends
  // as a custom tool call. Otherwise the shell gets it as a heredoc, whose quoted delimiter keeps
  // the shell from expanding anything in the patch.
  const patch = (change) => {
    const whole = `*** Begin Patch\n${change}\n*** End Patch\n`;
    return tools.includes('apply_patch')
      ? { name: 'apply_patch', args: whole }
      : shell(`apply_patch <<'END_OF_PATCH'\n${whole}END_OF_PATCH`);
  };
  return {
    shell,
    read: (path) => shell(`cat ${quoted(path)}`),
    write: (path, content) => patch(`*** Add File: ${path}\n${marked('+', content)}`),
    edit: (path, from, to) => patch(`*** Update File: ${path}\n@@\n${marked('-', from)}\n${marked('+', to)}`),
    todos: (todos) => ({
      name: 'update_plan',
      args: { plan: todos.map(({ text, status }) => ({ step: text, status })) },
    }),
    // The server goes into a namespace of its own here, where the other two tables join it to the
    // tool's name.
    mcp: (server, name, args) => ({ name, args, namespace: `mcp__${server}` }),
    help: (message) => ({
      name: 'spawn_agent',
      args: { message, fork_context: true },
      namespace: tools.find((tool) => tool.endsWith('__spawn_agent'))?.replace(/__spawn_agent$/, ''),
    }),
  };
}

/** The step's calls, if it has any. They are made whether or not the tools are on offer, as a model might. */
export function callsFor(step, request) {
  // The Codex table is built for a request of any format, so `request.tools` must be an array in
  // all three.
  const terms = { messages: claudeCode, responses: codex(request), chat: openCode }[request.format];
  // A relative path starts at the request's folder: with "/tmp", "a.txt" gives "/tmp/a.txt". An
  // absolute path stays as it is.
  const inFolder = (path) => resolve(request.cwd, path);
  // The first field that is set decides, in this order, and an empty string counts as not set.
  const callFor = (call) => {
    if (call.shell) return terms.shell(call.shell);
    if (call.read) return terms.read(inFolder(call.read));
    if (call.write) return terms.write(inFolder(call.write), call.content);
    if (call.edit) return terms.edit(inFolder(call.edit), call.from, call.to);
    if (call.todos) return terms.todos(call.todos);
    if (call.help) return terms.help(call.help);
    if (call.mcp) return terms.mcp(call.mcp, call.tool, call.args ?? {});
    return call.raw ? { name: call.raw, args: call.args ?? {}, namespace: call.namespace } : null;
  };
  // A step without a `calls` list is read as a call itself. If it names none, the null is filtered
  // out and the answer is an empty array.
  return (step.calls ?? [step]).map(callFor).filter(Boolean);
}
