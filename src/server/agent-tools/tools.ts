import type { z } from 'zod';
import type { ActionDraft } from '../../common/chat';
import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import type { RunRow } from '../runs/run';

/** For whom a tool works: the person behind the run, in the place where it runs. */
export interface ToolCaller {
  personId: string;
  orgId: string;
  roomId: string;
  agentId: string;
  /** Absent when a person sends a draft, maybe long after the run. */
  run?: RunRow;
}

/** One tool that agents can call. */
export interface AgentTool<Input extends z.ZodObject = z.ZodObject> {
  name: string;
  description: string;
  input: Input;
  /**
   * What a call does: only reads, changes something here in the workspace, or writes to somebody else's service.
   * The gate goes by it, and only reading tools work in plan mode. A proxy calls another tool, which passes the gate.
   */
  effect: 'read' | 'change' | 'outside' | 'proxy';
  /** How a call that is held for a person is shown to them. `fromLabel` is the account that would send it. */
  draft?(input: z.output<Input>): Pick<ActionDraft, 'kind' | 'title' | 'fromLabel'>;
  /** The answer for the agent; a thrown `Failure` is one too. */
  call(caller: ToolCaller, input: z.output<Input>): unknown;
}

/** Keeps the types of a tool's input together. */
export const agentTool = <Input extends z.ZodObject>(tool: AgentTool<Input>): AgentTool => tool as unknown as AgentTool;

/** What one feature adds to `plove_room`. */
export interface RoomToolSet {
  /** Their names begin with "plove_". */
  tools: AgentTool[];
  /** A line on when to use which of them. Claude Code shows the model nothing else but their names. */
  instructions: string;
  /** Which runs get them; without it, all. */
  isFor?(run: RunRow): boolean;
}

export const roomTools = perServer<RoomToolSet[]>(() => []);

/** An outside service whose tools run through `plove_hub`. */
export interface HubProvider {
  /** Stands before "__" in the names of its tools. */
  id: string;
  /** What the person behind the run may use of it; nothing while it isn't connected. */
  toolsFor(caller: ToolCaller): AgentTool[] | Promise<AgentTool[]>;
}

export const hubProviders = perServer<HubProvider[]>(() => []);

export type ExternalWrites = 'allow' | 'approval' | 'disabled';

/** The workspace's rule for writing to outside services. Until somebody sets one, a person looks first. */
export const toolPolicy = perServer<{ externalWrites(orgId: string): ExternalWrites }>(() => ({
  externalWrites: () => 'approval',
}));

export const callerOf = (run: RunRow): ToolCaller => ({
  personId: run.person_id ?? '',
  orgId: run.org_id,
  roomId: run.room_id,
  agentId: run.agent_id,
  run,
});

export async function hubToolsFor(ctx: ServerContext, caller: ToolCaller): Promise<{ id: string; tool: AgentTool }[]> {
  const lists = await Promise.all(
    hubProviders(ctx).map(async ({ id, toolsFor }) => (await toolsFor(caller)).map((tool) => ({ id, tool }))),
  );
  return lists.flat();
}
