import { z } from 'zod';
import { agentTool, type RoomToolSet, type ToolCaller } from '../agent-tools/tools';
import type { ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { jobOfRun } from '../jobs/job';
import { withoutSecrets } from '../jobs/keys';
import { issueById, updateIssue } from './issue';

/** What the agent of an issue has for speaking to people. */
export function attemptTools(ctx: ServerContext): RoomToolSet {
  const { db } = ctx;

  function cleaned({ run }: ToolCaller, text: string): string {
    const job = run && jobOfRun(db, run.id);
    if (job?.step !== 'running') throw conflict('This run is over.');
    return withoutSecrets(ctx, job, text);
  }

  return {
    origins: ['issue'],
    instructions:
      'Save the issue’s writeup with plove_save_writeup before you end. If only a person can decide how to go on, ask with plove_ask_for_input.',
    tools: [
      agentTool({
        name: 'plove_save_writeup',
        description:
          'Saves the writeup of this issue in Markdown, in place of the one before: what changed and why, how it was checked, what is left. Files of your folder that it links, such as screenshots, are kept with it.',
        input: z.object({ markdown: z.string().trim().min(1).max(60_000) }),
        effect: 'change',
        call(caller, { markdown }) {
          const text = cleaned(caller, markdown);
          const issue = issueById(db, caller.roomId)!;
          if (issue.people_wrote === 'unread') {
            updateIssue(db, issue.id, { people_wrote: 'read' });
            return `Not saved: somebody of the team has changed the writeup since you last knew it. Make yours from theirs, which follows, keep what they wrote, and save it again.\n\n${issue.writeup_md}`;
          }
          const written = { writeup_md: text, saved_md: text, reply_md: '' };
          updateIssue(db, issue.id, { ...written, people_wrote: '', writeup_by: null });
          return 'The writeup is saved.';
        },
      }),
      agentTool({
        name: 'plove_ask_for_input',
        description:
          'Asks the team a question without whose answer you can’t go on. Nothing is pushed; a later attempt gets the answer and finds your folder as you leave it.',
        input: z.object({ question: z.string().trim().min(1).max(8000) }),
        effect: 'change',
        call(caller, { question }) {
          updateIssue(db, caller.roomId, { question: cleaned(caller, question) });
          return 'The question goes to the team when you end. End now; don’t wait for an answer.';
        },
      }),
    ],
  };
}
