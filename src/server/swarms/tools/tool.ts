import { z } from 'zod';
import { shorten } from '../../../common/shorten';
import { isActiveSwarmStatus, MAX_SWARM_TEXT_LENGTH, SWARM_ROLES, type SwarmRole } from '../../../common/swarms';
import { pageOffset, textPage } from '../../agent-tools/text-page';
import type { ServerContext } from '../../core/app';
import type { Database } from '../../core/database';
import { conflict } from '../../core/failure';
import type { JobRow } from '../../jobs/job';
import type { AgentRow } from '../agent';
import type { CycleRow } from '../cycle';
import type { SwarmRow } from '../swarm';

/** Who calls, as the run's token says. */
export interface Caller {
  ctx: ServerContext;
  db: Database;
  swarm: SwarmRow;
  agent: AgentRow;
  cycle: CycleRow;
  job: JobRow;
}

export interface SwarmTool<Input extends z.ZodObject = z.ZodObject, Found = unknown> {
  name: string;
  roles: readonly SwarmRole[];
  description: string;
  input: Input;
  /** `adds` is a write that would store a second record if it were repeated. */
  effect: 'reads' | 'adds' | 'sets';
  /** What has to be waited for; the call itself is one transaction. */
  lookUp?(caller: Caller): Promise<Found>;
  call(caller: Caller, input: z.output<Input>, found: Found): string;
}

type Definition<Shape extends z.ZodRawShape, Found> = Omit<SwarmTool<z.ZodObject<Shape>, Found>, 'input'> & {
  input: Shape;
};

/** An argument that the tool doesn't know is refused: the agent meant something by it. */
export const swarmTool = <Shape extends z.ZodRawShape, Found>(tool: Definition<Shape, Found>): SwarmTool =>
  ({ ...tool, input: z.strictObject(tool.input) }) as unknown as SwarmTool;

/** A tool of every role that answers in pages. */
export const readingTool = <Shape extends z.ZodRawShape, Found>(
  tool: Omit<Definition<Shape, Found>, 'roles' | 'effect'>,
): SwarmTool =>
  swarmTool({
    ...tool,
    roles: SWARM_ROLES,
    effect: 'reads',
    input: { ...tool.input, offset: pageOffset } as z.ZodRawShape,
    call: (caller, input, found: Found) =>
      textPage(tool.call(caller, input as never, found), input.offset as number | undefined),
  });

export const WORKER_ROLES = SWARM_ROLES.filter((role) => role !== 'orchestrator');

const TOO_LONG = 'At most 8,000 characters. Shorten it; what is longer belongs into a file (artifact_put).';

export const optionalText = (about: string) => z.string().trim().max(MAX_SWARM_TEXT_LENGTH, TOO_LONG).describe(about);
export const text = (about: string) => optionalText(about).min(1, 'This must not be empty.').describe(about);
export const line = (about: string, max = 200) =>
  z
    .string()
    .trim()
    .min(1, 'This must not be empty.')
    .max(max, `At most ${max} characters. Shorten it.`)
    .regex(/^[^\r\n]*$/, 'One line only.')
    .describe(about);
export const recordId = (about: string) => z.string().trim().max(100).describe(about);

/** Enough of a text for its author to know it again. */
export const excerpt = (written: string) => `“${shorten(written, 80)}”`;

export function requireRunning({ status }: SwarmRow): void {
  if (isActiveSwarmStatus(status)) return;
  throw conflict(
    `The swarm ${status === 'paused' ? 'is paused' : 'waits for approval'}, so its status can’t be changed. Write your notes and end; ask again when it runs again.`,
  );
}
