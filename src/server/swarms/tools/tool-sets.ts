/*
 * Offers each swarm role its tools and carries a call from the run's token to the answer. The
 * caller is worked out from the run, any look-up is awaited, and the caller is worked out once
 * more before the tool acts. Reading tools are then called directly, while the others pass through
 * `write`, which strips secrets, recognises repeated calls and makes the change. A call that
 * succeeds also marks its cycle as one that has used a tool.
 */
import { isTerminalSwarmStatus, SWARM_ROLES, type SwarmRole } from '../../../common/swarms';
import type { AgentTool, RoomToolSet, ToolCaller } from '../../agent-tools/tools';
import type { ServerContext } from '../../core/app';
import { conflict } from '../../core/failure';
import { hashCode } from '../../core/secrets';
import { jobOfRun } from '../../jobs/job';
import { withoutSecrets } from '../../jobs/keys';
import { ownText } from '../../runs/voices';
import { agentById } from '../agent';
import { cycleById, updateCycle } from '../cycle';
import { changeSwarm } from '../engine';
import { addStoredCall, storedCall } from '../stored-call';
import { swarmById } from '../swarm';
import { boardTools } from './board-tools';
import { finishTools } from './finish-tools';
import { hypothesisTools } from './hypothesis-tools';
import { recordTools } from './record-tools';
import { taskTools } from './task-tools';
import { teamTools } from './team-tools';
import type { Caller, SwarmTool } from './tool';

const ALL_TOOLS = [...boardTools, ...taskTools, ...hypothesisTools, ...recordTools, ...teamTools, ...finishTools];

const toolsOf = (role: SwarmRole) => ALL_TOOLS.filter(({ roles }) => roles.includes(role));

/**
 * Throws unless the run belongs to a job whose step is `running`; a missing run or job fails the
 * same comparison. The cycle is found by the job's own id, and the assertions rely on the job's
 * swarm, agent and cycle being stored.
 */
function callerOf(ctx: ServerContext, { run }: ToolCaller): Caller {
  const { db } = ctx;
  const job = run && jobOfRun(db, run.id);
  if (job?.step !== 'running') throw conflict('This cycle is over. End now.');
  const [swarm, agent, cycle] = [swarmById(db, job.owner_id)!, agentById(db, job.agent_id)!, cycleById(db, job.id)!];
  return { ctx, db, job, swarm, agent, cycle };
}

function write(caller: Caller, tool: SwarmTool, args: object, found: unknown): string {
  const { ctx, db, job, swarm, agent } = caller;
  // Notes are the one write left after the end, for a cycle that outlives its swarm.
  if (isTerminalSwarmStatus(swarm.status) && tool.name !== 'notes_write')
    throw conflict('The swarm has ended. End now.');
  // Secrets are taken out of the serialised arguments, which reaches nested values too. The hash
  // and the tool both use this cleaned form, so neither the stored call nor the record is made
  // from the raw text.
  const json = withoutSecrets(ctx, job, JSON.stringify(args));
  const hash = hashCode(tool.name + json);
  // An answer that a restart cut off makes agents call again, and so does a cycle that is repeated.
  const earlier = tool.effect === 'adds' && storedCall(db, agent.id, hash);
  if (earlier) return `You have made this very call before, so nothing was added. Its answer was: ${earlier.answer}`;
  // The answer is stored only after the tool has returned. A refused call throws first and leaves
  // no stored answer, so the agent can make the same call again later.
  return changeSwarm(ctx, swarm.id, () => {
    const answer = tool.call(caller, JSON.parse(json), found);
    addStoredCall(db, agent.id, { hash, tool: tool.name, answer });
    return answer;
  });
}

function served(ctx: ServerContext, tool: SwarmTool): AgentTool {
  const { name, description, input } = tool;
  async function answer(from: ToolCaller, args: Record<string, unknown>): Promise<string> {
    // Refuses a cycle that is over before any waiting is done.
    const found = await tool.lookUp?.(callerOf(ctx, from));
    // Read anew: anything may have happened during the wait.
    const caller = callerOf(ctx, from);
    const text = tool.effect === 'reads' ? tool.call(caller, args, found) : write(caller, tool, args, found);
    // Not reached when the tool throws, so a refused call doesn't count as one.
    updateCycle(ctx.db, caller.cycle.id, { has_called: 1 });
    return text;
  }
  if (tool.effect !== 'reads') return { name, description, input, effect: 'change', call: answer };
  // Whose words a swarm works by was noted when the run began.
  return { name, description, input, effect: 'read', call: async (from, args) => ownText(await answer(from, args)) };
}

/** `plove_swarm`, as each role gets it. */
export const swarmToolSets = (ctx: ServerContext): RoomToolSet[] =>
  SWARM_ROLES.map((role) => {
    const tools = toolsOf(role);
    const names = tools.map(({ name }) => name).join(', ');
    return {
      server: 'plove_swarm',
      origins: ['swarm'],
      isFor: (run) => agentById(ctx.db, run.agent_id)?.role === role,
      tools: tools.map((tool) => served(ctx, tool)),
      instructions: `You work in a swarm, and only what you store with these tools counts: ${names}.`,
      // Tells an unknown name from a tool of another role: the first gets the list of the role's
      // own tools, the second a way to have the work done by someone else.
      whyNot(name) {
        if (!ALL_TOOLS.some((tool) => tool.name === name)) return `There is no tool “${name}”. Yours are: ${names}.`;
        const way =
          role === 'orchestrator'
            ? 'Give a worker of the right role a task for it.'
            : 'If it is needed, say so with ask_orchestrator.';
        return `${name} isn’t for the role ${role}. ${way}`;
      },
    };
  });
