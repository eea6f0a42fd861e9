import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js';
import type { z } from 'zod';
import { perServer } from '../core/per-server';
import type { RunOriginName, RunRow } from '../runs/run';
import type { AgentText } from '../runs/voices';

/** For whom a tool works: the person behind the run, in the place where it runs. */
export interface ToolCaller {
  personId: string;
  orgId: string;
  roomId: string;
  agentId: string;
  /** For a draft, the run that made it: it may have ended long ago, or be gone. */
  run?: RunRow;
}

/**
 * What a call does: only reads, or changes something here in the workspace. The gate goes by it, and only reading tools
 * work in plan mode. A proxy calls the tool of an outside service, which has a check of its own.
 */
interface Answers {
  read: AgentText;
  /** In this server's own words. */
  change: unknown;
  proxy: CallToolResult;
}

/** One tool that agents can call. */
export type AgentTool<Input extends z.ZodObject = z.ZodObject> = {
  name: string;
  description: string;
  input: Input;
} & {
  [Effect in keyof Answers]: {
    effect: Effect;
    /** The answer for the agent; a thrown `Failure` is one too. */
    call(caller: ToolCaller, input: z.output<Input>): Answers[Effect] | Promise<Answers[Effect]>;
  };
}[keyof Answers];

/** Keeps the types of a tool's input together. */
export const agentTool = <Input extends z.ZodObject>(tool: AgentTool<Input>): AgentTool => tool as unknown as AgentTool;

/** What one feature adds to `plove_room`, or to the server that it names. */
export interface RoomToolSet {
  /** A run gets this server only if a set is for it. */
  server?: 'plove_swarm';
  /** In `plove_room` their names begin with "plove_". */
  tools: AgentTool[];
  /** A line on when to use which of them. Claude Code shows the model nothing else but their names. */
  instructions: string;
  /** The kinds of run that get them. */
  origins: RunOriginName[];
  /** Narrows that down. */
  isFor?(run: RunRow): boolean;
  /** What to tell an agent that calls a tool which isn't among these. */
  whyNot?(toolName: string): string;
}

export const roomTools = perServer<RoomToolSet[]>(() => []);

export const callerOf = (run: RunRow): ToolCaller => ({
  personId: run.person_id ?? '',
  orgId: run.org_id,
  roomId: run.room_id,
  agentId: run.agent_id,
  run,
});
