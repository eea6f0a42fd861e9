/*
 * Fills one swarm with made-up rows through the store's own functions, without running any agent.
 * Agents come first, since the later rows pick their authors from the team by index. Texts, roles
 * and links follow from the index too, so equal counts give the same shape each time. The totals
 * of the swarm are written at the end, in the same transaction.
 */
import { SWARM_CHANNELS, SWARM_POST_KINDS, SWARM_ROLES } from '../../common/swarms';
import type { Database } from '../core/database';
import { transaction } from '../core/transaction';
import { agentsOf, insertAgent, updateAgent } from '../swarms/agent';
import { putArtifact } from '../swarms/artifact';
import { postQuietly } from '../swarms/board';
import { insertCycle, updateCycle } from '../swarms/cycle';
import { addSwarmEvent } from '../swarms/event';
import { insertCritique, insertHypothesis, insertMatch } from '../swarms/hypothesis';
import { reviseLedger } from '../swarms/ledger';
import { touchSwarm, updateSwarm } from '../swarms/swarm';
import { saveTask } from '../swarms/task';

/**
 * The length varies with the index: 0 gives the sentence once, 7 gives it eight times, and 8
 * starts again at one.
 */
const paragraph = (index: number) =>
  `Run ${index} shows that the **price lookup** takes most of the time; see \`src/prices.ts:${index}\`. `.repeat(
    1 + (index % 8),
  );

/** For benches: fills the store of a draft as a long life would. Its last workers are not retired, and no task is open. */
export function fillBigSwarm(
  db: Database,
  id: string,
  { cycles = 500, posts = 2000, tasks = 300, agents = 40, findings = 60 } = {},
) {
  const times = (count: number, make: (index: number) => unknown) =>
    Array.from({ length: count }, (_, index) => make(index));
  transaction({ db }, () => {
    // The swarm must already have an agent, as each worker starts as a copy of the first one's
    // fields.
    const lead = agentsOf(db, id)[0]!;
    times(agents - 1, (index) => {
      const role = SWARM_ROLES[1 + (index % 5)]!;
      const worker = insertAgent(db, {
        ...lead,
        role,
        label: `${role}-${index}`,
        brief: paragraph(index),
        spawned_by: lead.id,
      });
      // With 40 agents the workers have indexes 0 to 38. Those below 35 retire, which leaves four
      // workers beside the lead.
      if (index < agents - 5) updateAgent(db, worker.id, { state: 'retired' });
    });
    const team = agentsOf(db, id);
    const agentAt = (index: number) => team[index % team.length]!;
    times(cycles, (index) => {
      // Cycles go round the team. In a team of 40, indexes 0 to 39 are each agent's cycle 1, and
      // index 40 is the first agent's cycle 2.
      const [agent_id, number] = [agentAt(index).id, 1 + Math.floor(index / team.length)];
      insertCycle(db, { id: `${id}-${index}`, swarm_id: id, agent_id, number, task_id: null, head: 0 });
      updateCycle(db, `${id}-${index}`, { started_at: Date.now(), ended_at: Date.now() });
      // Each round overwrites the one before, so an agent ends with its highest cycle number and a
      // fiftieth of that as its cost.
      updateAgent(db, agent_id, { cycles: number, spent_usd: number / 50, last_cycle_at: Date.now() });
      times(3, () => addSwarmEvent(db, id, 'task_done', paragraph(index), agent_id));
    });
    times(tasks, (index) => {
      const texts = {
        kind: 'research',
        title: `Measure step ${index}`,
        spec: paragraph(index),
        result_md: paragraph(index + 3),
      };
      // Tasks form chains of three: t2 waits for t1 and t3 for t2, while t4 starts afresh.
      const place = {
        swarm_id: id,
        id: `t${index + 1}`,
        blocked_by: index % 3 ? [`t${index}`] : [],
        owner_id: agentAt(index).id,
      };
      saveTask(db, { ...texts, ...place, status: 'done', priority: 3, role_hint: null, cycles: 0 });
    });
    // Where the list has no channel at that index, the post goes to a task's channel. The
    // remainder keeps it to tasks made above: with 300 tasks, post 304 would go to t5.
    times(posts, (index) =>
      postQuietly(db, id, agentAt(index), {
        channel: SWARM_CHANNELS[index % 5] ?? `task:t${1 + (index % tasks)}`,
        kind: SWARM_POST_KINDS[1 + (index % 7)]!,
        bodyMd: paragraph(index),
      }),
    );
    times(findings, (index) => {
      const [authorAgentId, bodyMd] = [agentAt(index).id, paragraph(index)];
      const hypothesisId = insertHypothesis(db, id, {
        title: `Cause ${index}`,
        claimMd: bodyMd,
        authorAgentId,
        parentIds: [],
      });
      insertCritique(db, id, {
        hypothesisId,
        authorAgentId: agentAt(index + 1).id,
        verdict: 'support',
        score: 7,
        bodyMd,
      });
      // Each hypothesis beats the one before it: at index 1 the loser is h1. The first has no
      // opponent.
      if (index > 0)
        insertMatch(db, id, { winnerId: hypothesisId, loserId: `h${index}`, judgeId: authorAgentId, reasonMd: bodyMd });
      putArtifact(db, id, {
        name: `runs/${index}.md`,
        kind: index ? 'data' : 'report',
        agentId: authorAgentId,
        content: bodyMd.repeat(100),
      });
    });
    reviseLedger(db, id, { planMd: paragraph(7), factsMd: paragraph(15) });
    // These agree with the rows above: 500 cycles cost 10 in all, which is also the sum over the
    // agents.
    updateSwarm(db, id, { cycles_done: cycles, spent_usd: cycles / 50, tokens_used: cycles * 9000 });
    touchSwarm(db, id);
  });
}
