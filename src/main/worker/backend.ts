import type {
  AgentBackendKind,
  AgentEvent,
  GateFolders,
  McpServerSpec,
  RunGate,
  RunMode,
  RunUsage,
} from '../../common/worker';
import type { ReadReport } from './edits/told-edit';

export type { AgentBackendKind, AgentEvent, McpServerSpec, RunGate, RunMode };

/** A gate with what only this machine knows. */
export interface LocalGate extends RunGate {
  folders?: GateFolders;
  /** Patterns of private files, for a tool that reads some files past its check. */
  unreadable?: string[];
}

export interface BackendBuildOptions {
  prompt: string;
  /** The tool gets the prompt by its standard input, so that no argument holds it. */
  readsPrompt?: boolean;
  /** "auto" or empty: the tool's own default. */
  modelId: string;
  /** The conversation to resume. */
  sessionId: string | null;
  mode: RunMode;
  cwd: string;
  mcpServers?: Record<string, McpServerSpec>;
  env?: Record<string, string>;
  /** The options that the installed OpenCode has for a run. */
  opencodeOptions?: ReadonlySet<string>;
  /** What has Codex trust the check of this run. */
  codexTrust?: string[];
  /** Where the tool asks before an edit or a command. */
  gate?: LocalGate;
  /** A private folder of this run (mode 0700), removed after it: for files that hold secrets or settings. */
  runDir: string;
}

/** What the run driver and a backend share while they read one run's output. */
export interface StreamParseContext {
  assistantBuf: { value: string };
  thinkingBuf: { value: string };
  gotTerminalEvent: { value: boolean };
  /** The tool's whole standard error text so far. */
  stderr: string;
  /** The variables that the tool runs with. */
  env: NodeJS.ProcessEnv;
  /** How to learn what the tool tells about the edits that it has just ended, by their calls. */
  edits: Map<string, ReadReport>;
}

/** How full the context was at the end, and the model. */
export type LastCall = Pick<RunUsage, 'contextTokens' | 'contextWindowTokens' | 'modelId'>;

/** One agent tool: how it is started and how its output lines are read. */
export interface AgentBackend {
  kind: AgentBackendKind;
  available: boolean;
  command: string;
  buildArgs(options: BackendBuildOptions): string[];
  /** Variables for this run only. */
  buildEnv?(options: BackendBuildOptions): Record<string, string>;
  parseLine(value: unknown, context: StreamParseContext): AgentEvent[];
  /** For a tool whose output doesn't tell all of this. Called when it is done, with the run's variables. */
  readLastCall?(env: NodeJS.ProcessEnv): Promise<LastCall>;
  /** Releases events that the backend held back. */
  flush?(context: StreamParseContext): AgentEvent[];
}
