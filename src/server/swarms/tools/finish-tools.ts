/*
 * Builds the tools that bring a swarm to its end: a verifier's verdict, the request to go on to a
 * build, and the final declaration. The verdict is stored on the swarm together with the report
 * hash and branch head that the cycle recorded, so that it can later be compared with the current
 * ones. The orchestrator's two tools both pass through requireGates, which throws before they
 * write anything. After it they post the summary, add an event and hand over to the status
 * functions, which make the swarm wait or end.
 */
import { z } from 'zod';
import { conflict } from '../../core/failure';
import { learnLater } from '../../memory/learning/learn';
import { postAsAgent, postQuietly } from '../board';
import { addSwarmEvent } from '../event';
import { openGates, outdatedBy, type Verification } from '../gates';
import { noticeOutsidePush } from '../outside-push';
import { awaitApproval, endSwarm } from '../status';
import { updateSwarm } from '../swarm';
import { wakeOrchestrator } from '../wake';
import { type Caller, requireRunning, swarmTool, text } from './tool';

function requireGates({ db, swarm }: Caller): void {
  requireRunning(swarm);
  // openGates answers a list of what is still missing, and an empty list means that the way is
  // free. The refusal repeats the whole list, so the orchestrator learns of every open gate in one
  // call.
  const gates = openGates(db, swarm);
  if (gates.length > 0) throw conflict(['Not yet. These gates aren’t passed:', ...gates].join('\n- '));
}

export const finishTools = [
  swarmTool({
    name: 'verify_result',
    roles: ['verifier'],
    description:
      'Passes or fails the report, and in the build the swarm’s branch with it. The verdict holds only while both are what they were when your cycle began.',
    input: {
      passed: z.boolean(),
      reasonMd: text('What you checked and how; each fault with its place and what would mend it.'),
    },
    effect: 'sets',
    call({ db, swarm, agent, cycle }, { passed, reasonMd }) {
      if (!cycle.report_hash) {
        throw conflict(
          'There was no report when your cycle began. Give your task up with task_complete and failed: true, and say so.',
        );
      }
      // These come from the cycle's row, not from the swarm as it is now. A report replaced during
      // the cycle therefore doesn't get a verdict that was reached on the older text.
      const { report_hash: reportHash, head, head_sha: headSha } = cycle;
      const verification: Verification = { passed, reasonMd, reportHash, head, headSha };
      const word = passed ? 'passed' : 'failed';
      // The post, the event and the wake follow only if updateSwarm reports success. The wake
      // names the post's id, so the post has to be made first.
      if (updateSwarm(db, swarm.id, { verification: JSON.stringify(verification) })) {
        const { id } = postAsAgent(db, agent, {
          channel: 'decisions',
          kind: 'decision',
          bodyMd: `**Verification ${word}.**\n\n${reasonMd}`,
        });
        addSwarmEvent(db, swarm.id, 'verification', `${passed ? 'Passed' : 'Failed'}: ${reasonMd}`, agent.id);
        wakeOrchestrator(db, swarm.id, `A verification ${word}: see ${id}.`, 'verification', agent.id);
      }
      // A verdict that is already outdated is stored all the same; the verifier is told what
      // changed, so that its task's result can say so.
      const changed = outdatedBy(db, swarm, verification);
      const caveat = changed
        ? ` It doesn’t hold, since ${changed} has changed during your cycle: say so in your result.`
        : '';
      return `The verification is stored as ${word}.${caveat} Now complete your task.`;
    },
  }),
  swarmTool({
    name: 'request_phase_change',
    roles: ['orchestrator'],
    description: 'Asks a person to approve a build in the repository, once the finish gates are passed.',
    input: {
      summaryMd: text(
        'For the person who decides: what would be built, why, in which parts of the code, the risks and the likely cost.',
      ),
    },
    effect: 'sets',
    call(caller, { summaryMd }) {
      const { ctx, db, swarm, agent } = caller;
      // These two refusals come before the gates, so an orchestrator that can't ask for a build at
      // all is sent to declare_done instead of being told which gates to pass first.
      if (!swarm.repo_url) throw conflict('This swarm has no repository to build in. End it with declare_done.');
      if (swarm.phase === 'build') throw conflict('The build is approved already. End it with declare_done.');
      requireGates(caller);
      postQuietly(db, swarm.id, agent, { channel: 'decisions', kind: 'proposal', bodyMd: summaryMd });
      addSwarmEvent(db, swarm.id, 'approval_requested', summaryMd, agent.id);
      awaitApproval(ctx, swarm, summaryMd);
      return 'The swarm waits for a person’s approval. Write your notes and end; you are woken with the decision.';
    },
  }),
  swarmTool({
    name: 'declare_done',
    roles: ['orchestrator'],
    description: 'Ends the swarm for good, once the finish gates are passed.',
    input: { summaryMd: text('The conclusion in a few sentences that stand alone. The team’s memory keeps it.') },
    effect: 'sets',
    lookUp: ({ ctx, swarm }) => noticeOutsidePush(ctx, swarm),
    call(caller, { summaryMd }) {
      const { ctx, db, swarm, agent, job } = caller;
      requireGates(caller);
      // The conclusion, the post and the event are written before endSwarm runs, so they are
      // already there when the swarm ends.
      updateSwarm(db, swarm.id, { conclusion: summaryMd });
      postQuietly(db, swarm.id, agent, { channel: 'decisions', kind: 'decision', bodyMd: summaryMd });
      addSwarmEvent(db, swarm.id, 'done', summaryMd, agent.id);
      endSwarm(ctx, swarm, { status: 'done', reason: 'completed', text: summaryMd });
      // The goal serves as the request and the summary as the reply. The job must have a run id by
      // this point; the assertion doesn't check it.
      learnLater(ctx, {
        source: 'swarm_summary',
        orgId: swarm.org_id,
        place: `swarm:${swarm.id}`,
        personId: swarm.creator_id,
        runId: job.run_id!,
        request: swarm.goal,
        reply: summaryMd,
        repoUrl: swarm.repo_url,
      });
      return 'The swarm is done. End now.';
    },
  }),
];
