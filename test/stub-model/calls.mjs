// A script's calls in the terms of each agent tool.
import { resolve } from 'node:path';

const quoted = (text) => `'${text.replaceAll("'", "'\\''")}'`;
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
};

/** What Codex offers depends on the model that it is set to. */
function codex({ tools, cwd: workdir }) {
  const shell = (command) =>
    tools.includes('shell_command')
      ? { name: 'shell_command', args: { command, workdir } }
      : { name: 'exec_command', args: { cmd: command, workdir } };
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
    mcp: (server, name, args) => ({ name, args, namespace: `mcp__${server}` }),
  };
}

/** The step's call, if it has one. It is made whether or not the tool is on offer, as a model might. */
export function callFor(step, request) {
  const terms = { messages: claudeCode, responses: codex(request), chat: openCode }[request.format];
  const inFolder = (path) => resolve(request.cwd, path);
  if (step.shell) return terms.shell(step.shell);
  if (step.read) return terms.read(inFolder(step.read));
  if (step.write) return terms.write(inFolder(step.write), step.content);
  if (step.edit) return terms.edit(inFolder(step.edit), step.from, step.to);
  if (step.todos) return terms.todos(step.todos);
  if (step.mcp) return terms.mcp(step.mcp, step.tool, step.args ?? {});
  if (step.raw) return { name: step.raw, args: step.args ?? {}, namespace: step.namespace };
  return null;
}
