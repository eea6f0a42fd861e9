import type { IncomingHttpHeaders } from 'node:http';

/** Claude Code speaks `messages`, Codex `responses` and OpenCode `chat`. */
export type Format = 'messages' | 'responses' | 'chat';

export interface Todo {
  text: string;
  status: 'pending' | 'in_progress' | 'completed';
}

/** One call, which each agent tool gets in its own terms. Paths may be relative to the folder that it works in. */
export type Call =
  | { shell: string }
  | { read: string }
  | { write: string; content: string }
  /** Codex patches whole lines, so `from` and `to` are whole lines. */
  | { edit: string; from: string; to: string }
  | { todos: Todo[] }
  | { mcp: string; tool: string; args?: object }
  /** Has a helper do what this prompt says. Codex and Claude Code don't wait for it. */
  | { help: string }
  /** A tool by the very name that the agent tool knows it by. A text as `args` is for Codex's free-form tools. */
  | { raw: string; args?: object | string; namespace?: string };

export interface Usage {
  /** Without the cached ones: the context holds `input + cached`, however the vendor counts. */
  input?: number;
  cached?: number;
  output?: number;
}

export interface Words {
  think?: string;
  say?: string;
  usage?: Usage;
}

export interface HttpFailure {
  /** The HTTP status. Codex gives up on a 429 at once, unless it comes with `retry-after`. */
  fail: number;
  message?: string;
  /** Such as `retry-after`. */
  headers?: Record<string, string>;
  /** In a list: how many requests fail before the list goes on. All of them, unless this is given. */
  times?: number;
}

/** One answer of the model, with one call or several. Words without a call end the turn; a text is short for `{ say }`. */
export type Step = string | Words | (Words & Call) | (Words & { calls: Call[] }) | HttpFailure;

export interface ToolResult {
  /** The name that the tool was called by. */
  tool: string;
  /** As the model gets it, with whatever the agent tool puts around it. */
  text: string;
}

/** What the model was sent. */
export interface ModelRequest {
  format: Format;
  /** No part of the work: a title, a summary, or any other request that offers no tools. */
  isSide: boolean;
  path: string;
  headers: IncomingHttpHeaders;
  /** The API key or bearer token. */
  key: string;
  model: string;
  /** The system prompt, and all that the agent tool adds to the conversation by itself. */
  system: string;
  /** The tools on offer; those in Codex's namespaces as `{namespace}__{name}`. Claude Code keeps many behind `ToolSearch`. */
  tools: string[];
  /** The folder that the agent tool says it works in. */
  cwd: string;
  /** The latest prompt. */
  prompt: string;
  /** The results since the latest prompt. */
  results: ToolResult[];
  /** The turns before it, in a resumed conversation. */
  earlier: { prompt: string; results: ToolResult[] }[];
  /** How often the script has just failed this same request. */
  failures: number;
  body: Record<string, unknown>;
}

/** A list is played from its start for every prompt, one step for each result, and says "Done." once it has run out. */
export type Script = Step | Script[] | ((request: ModelRequest) => Script | Promise<Script>);

export interface StubModel {
  url: string;
  /** The requests that the script was asked about, failed ones too, oldest first. */
  requests: ModelRequest[];
  sideRequests: ModelRequest[];
  /** Changes the scripts and forgets what was recorded. */
  play(script?: Script, sideScript?: Script): void;
  /** Throws what a script has thrown, so that an `expect` in one can't fail unnoticed. */
  stop(): void;
}

/** Starts the stand-in on a free port, in this process. */
export function startStubModel(script?: Script, sideScript?: Script): Promise<StubModel>;
