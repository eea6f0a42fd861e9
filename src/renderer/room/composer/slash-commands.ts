import { isAgentBackend } from '../../../common/agent-tools';
import { compareNames } from '../../../common/names';
import type { AgentBackendKind, CliCommandCatalog } from '../../../common/worker';

export interface SlashCommand {
  /** Without the slash. */
  name: string;
  description: string;
  /** The workspace's server acts on it, or the agent's own command-line tool. Either way it travels as a message. */
  handledBy: 'plove' | 'cli';
}

const CLEAR: SlashCommand = {
  name: 'clear',
  description: 'Start a new conversation (the agent forgets this chat)',
  handledBy: 'plove',
};

const PLOVE_COMMANDS: readonly SlashCommand[] = [
  CLEAR,
  {
    name: 'issue',
    description: 'File a Nuvra Issue from this chat — the agent writes the title and description',
    handledBy: 'plove',
  },
  {
    name: 'status',
    description: "Show this agent's backend, model, machine, clone path, branch, and PR",
    handledBy: 'plove',
  },
  {
    name: 'ask',
    description: 'Ask Ardix about this workspace — cited answer from team memory (/ask <question>)',
    handledBy: 'plove',
  },
  { name: 'remember', description: 'Save a durable fact to team memory (/remember <fact>)', handledBy: 'plove' },
  {
    name: 'integrate',
    description: "Merge this agent's branch into the session's integration branch",
    handledBy: 'plove',
  },
];

/** Built-in commands of Claude Code that make sense in a chat, with our words for them. */
const CLAUDE_BUILTIN_ALLOWED = new Map([
  ['context', 'Show context window usage'],
  ['compact', 'Summarize the conversation to free up context'],
  ['cost', 'Token usage and cost for this conversation'],
  ['usage', 'Token usage and cost for this conversation'],
  ['recap', 'Recap of the conversation so far'],
  ['mcp', 'List the MCP servers and tools the agent has'],
  ['init', 'Write a CLAUDE.md describing this repo'],
  ['review', 'Review the current changes'],
  ['security-review', 'Security review of the pending changes'],
  ['pr-comments', 'Fetch comments from the GitHub pull request'],
]);

/** Commands that need a terminal, change the tool itself, or are done elsewhere in the app. */
const CLAUDE_BUILTIN_HIDDEN = new Set(
  (
    'clear model effort fast config status memory hooks permissions agents insights doctor color focus theme vim ' +
    'output-style statusline terminal-setup ide add-dir resume rewind rename export exit quit login logout upgrade ' +
    'release-notes bug feedback privacy-settings install-github-app reload-plugins reload-skills heapdump ' +
    'auto-mode-setup autocompact plugin plugins skills tasks loop goal advisor team-onboarding list-agents import ' +
    'design-consent design-revoke workflow-launch-exec batch help'
  ).split(' '),
);

const builtin = (name: string): SlashCommand => ({
  name,
  description: CLAUDE_BUILTIN_ALLOWED.get(name)!,
  handledBy: 'cli',
});

/** Offered while the agent has not said what it knows. */
const CLAUDE_COMMANDS: readonly SlashCommand[] = [CLEAR, builtin('context'), builtin('compact')];

/** The commands that an agent's tool reported, without those that do nothing in a chat. */
function claudeCommandsFrom(catalog: CliCommandCatalog | null | undefined): SlashCommand[] {
  if (!catalog?.commands.length) return [...CLAUDE_COMMANDS];
  const { terminalOnly = [], skills = [] } = catalog;
  const bare = (name: string) => name.replace(/^\//, '').trim();
  const inTerminal = new Set(terminalOnly.map(bare));
  const asSkill = new Set(skills.map(bare));
  const seen = new Set(['clear']);
  const builtins: SlashCommand[] = [];
  const custom: SlashCommand[] = [];
  for (const name of catalog.commands.map(bare)) {
    if (!name || seen.has(name) || name.startsWith('_') || inTerminal.has(name)) continue;
    seen.add(name);
    if (CLAUDE_BUILTIN_ALLOWED.has(name)) builtins.push(builtin(name));
    else if (!CLAUDE_BUILTIN_HIDDEN.has(name)) {
      const description = name.includes(':') ? 'Plugin command' : asSkill.has(name) ? 'Skill' : 'Custom command';
      custom.push({ name, description, handledBy: 'cli' });
    }
  }
  builtins.push(...CLAUDE_COMMANDS.filter(({ name }) => !seen.has(name)));
  custom.sort((a, b) => compareNames(a.name, b.name));
  return [CLEAR, ...builtins, ...custom];
}

/** The commands that each tool acts on when it reads them in a prompt. */
const TOOL_COMMANDS: Record<AgentBackendKind, (catalog?: CliCommandCatalog | null) => SlashCommand[]> = {
  cursor: () => [],
  'claude-code': claudeCommandsFrom,
  codex: () => [],
  opencode: () => [],
};

const PLOVE_NAMES = new Set(PLOVE_COMMANDS.map(({ name }) => name));

/** What a person may call in the chat of an agent of that kind. */
export function slashCommandsFor(
  backend: AgentBackendKind | null | undefined,
  catalog?: CliCommandCatalog | null,
): SlashCommand[] {
  const own = backend && isAgentBackend(backend) ? TOOL_COMMANDS[backend](catalog) : [];
  return [...PLOVE_COMMANDS, ...own.filter(({ name }) => !PLOVE_NAMES.has(name))];
}

/** The commands whose name begins with the query, then those that hold it elsewhere. */
export function matchSlashCommands(commands: readonly SlashCommand[], query: string): SlashCommand[] {
  const wanted = query.toLowerCase();
  const begins = commands.filter(({ name }) => name.startsWith(wanted));
  return [...begins, ...commands.filter(({ name }) => name.includes(wanted) && !name.startsWith(wanted))];
}

/** What stands after the slash while the whole draft is one command's name; null for any other draft. */
export const slashQuery = (draft: string): string | null =>
  /^\/([\w:-]*)$/.exec(draft.length > 200 ? '' : draft)?.[1]?.toLowerCase() ?? null;
