/** The providers whose keys the agent tools take. */
export type KeyProvider = 'cursor' | 'anthropic' | 'openai';

/** Tells a worker that a run goes by its own keys alone, and by nobody's on the machine. */
export const ONLY_GIVEN_KEYS = 'NUVRA_ONLY_GIVEN_KEYS';

/** The ways to be signed in to Claude Code that go before a key: its own, and other vendors. */
export const CLAUDE_SIGN_INS = [
  'ANTHROPIC_AUTH_TOKEN',
  'CLAUDE_CODE_OAUTH_TOKEN',
  'CLAUDE_CODE_USE_BEDROCK',
  'CLAUDE_CODE_USE_VERTEX',
  'CLAUDE_CODE_USE_FOUNDRY',
];

interface AgentTool {
  /** Under which machines report it. */
  id: string;
  name: string;
  /** What runs an agent. */
  program: string;
  /** What tells the version; of several commands the first that is installed. */
  versionCommands: readonly (readonly [program: string, ...args: string[]])[];
  /** The oldest version that works, and the oldest that asks before it acts; null where none is known to fail. */
  oldest: { runs: string | null; asks: string | null };
  /** Its vendor's script, the shell for it and what that installs. */
  installer: readonly [url: string, shell: 'bash' | 'sh', name: string];
  /** Its names with package managers, and the command with which other copies bring themselves up to date. */
  update: { npm: string | null; brew: string; self: string };
  /** Of these one key is enough. */
  keys: readonly [KeyProvider, ...KeyProvider[]];
  /** It also works without any key. */
  hasFreeModels: boolean;
  /** It tells each of its messages by itself; others repeat the reply of the whole run. */
  tellsSingleMessages: boolean;
  /** It counts tokens over the whole conversation; others over the run. */
  countsConversation: boolean;
  /** It tells its tokens without their price. */
  spendIsEstimated: boolean;
}

/**
 * The agent tools, by the names that runs, records and requests give them. Every list of them is made from this table.
 * What only one place needs to know of each tool stands there, in a `Record<AgentBackendKind, …>`.
 */
export const AGENT_TOOLS = {
  cursor: {
    id: 'cursor',
    name: 'Cursor',
    program: 'cursor',
    versionCommands: [
      ['cursor', 'agent', '--version'],
      ['agent', '--version'],
    ],
    oldest: { runs: null, asks: null },
    installer: ['https://cursor.com/install', 'bash', 'Cursor CLI'],
    update: { npm: null, brew: 'cursor-cli', self: 'cursor agent update' },
    keys: ['cursor'],
    hasFreeModels: false,
    tellsSingleMessages: false,
    countsConversation: false,
    spendIsEstimated: false,
  },
  'claude-code': {
    id: 'claude',
    name: 'Claude Code',
    program: 'claude',
    versionCommands: [['claude', '--version']],
    oldest: { runs: '1.0.109', asks: null },
    installer: ['https://claude.ai/install.sh', 'bash', 'Claude Code'],
    update: { npm: '@anthropic-ai/claude-code', brew: 'claude-code', self: 'claude update' },
    keys: ['anthropic'],
    hasFreeModels: false,
    tellsSingleMessages: false,
    countsConversation: false,
    spendIsEstimated: false,
  },
  codex: {
    id: 'codex',
    name: 'Codex',
    program: 'codex',
    versionCommands: [['codex', '--version']],
    oldest: { runs: '0.44.0', asks: '0.141.0' },
    installer: ['https://chatgpt.com/codex/install.sh', 'sh', 'Codex'],
    update: { npm: '@openai/codex', brew: 'codex', self: 'codex update' },
    keys: ['openai'],
    hasFreeModels: false,
    tellsSingleMessages: true,
    countsConversation: true,
    spendIsEstimated: true,
  },
  opencode: {
    id: 'opencode',
    name: 'OpenCode',
    program: 'opencode',
    versionCommands: [['opencode', '--version']],
    oldest: { runs: '1.0.152', asks: null },
    installer: ['https://opencode.ai/install', 'bash', 'OpenCode'],
    update: { npm: 'opencode-ai', brew: 'opencode', self: 'opencode upgrade' },
    keys: ['anthropic', 'openai'],
    hasFreeModels: true,
    tellsSingleMessages: false,
    countsConversation: false,
    spendIsEstimated: false,
  },
} as const satisfies Record<string, AgentTool>;

export type AgentBackendKind = keyof typeof AGENT_TOOLS;
export type AgentToolId = (typeof AGENT_TOOLS)[AgentBackendKind]['id'];
/** All but Cursor are command-line tools that sign in by themselves and need a repository in the cloud. */
export type CliBackend = Exclude<AgentBackendKind, 'cursor'>;

export const AGENT_BACKENDS = Object.keys(AGENT_TOOLS) as AgentBackendKind[];
export const AGENT_TOOL_IDS: AgentToolId[] = AGENT_BACKENDS.map((backend) => AGENT_TOOLS[backend].id);

export const isAgentBackend = (value: unknown): value is AgentBackendKind =>
  typeof value === 'string' && Object.hasOwn(AGENT_TOOLS, value);
/** What isn't named, or not known here, counts as Cursor, the first tool there was. */
export const knownBackend = (value: unknown): AgentBackendKind => (isAgentBackend(value) ? value : 'cursor');
export const isCliBackend = (value: unknown): value is CliBackend => isAgentBackend(value) && value !== 'cursor';

/** In which order a machine's tools are tried for somebody who chose none. */
export const MACHINE_BACKENDS: AgentBackendKind[] = [...AGENT_BACKENDS.filter(isCliBackend), 'cursor'];

/** What a machine tells of a copy that is too old for something. */
export interface ToolAge {
  /** The first line that the tool prints when it is asked. */
  version?: string;
  /** It can't run at all, or it can't ask before it acts. */
  tooOld?: 'to run' | 'to ask';
  /** The command that brings this copy up to date. */
  update?: string;
}

/** The number in what a tool prints about its version: "0.140.0" of "codex-cli 0.140.0". */
export const versionNumber = (version = ''): string => /\d+\.\d+\.\d+/.exec(version)?.[0] ?? '';

/** For a tool that a machine lacks; nothing where no command is known for its system. */
export function installCommand(tool: string, os: string): string {
  const known = Object.values(AGENT_TOOLS).find(({ id }) => id === tool);
  if (!known) return '';
  const [url, shell] = known.installer;
  const { npm } = known.update;
  if (os !== 'win32') return `curl -fsSL ${url} | ${shell}`;
  return npm ? `npm i -g ${npm}` : '';
}

/** What is wrong with a tool that is too old, and what to do about it; nothing for any other. */
export function tooOldText(label: string, { version, tooOld, update }: ToolAge): string {
  if (!tooOld) return '';
  const release = versionNumber(version).replace(/^(\d+\.\d+)\.0$/, '$1');
  const sentence = `${label} ${release} is too old ${tooOld === 'to ask' ? 'to ask for approval' : 'for Nuvra'}.`;
  return update ? `${sentence} Run \`${update}\`` : sentence;
}
