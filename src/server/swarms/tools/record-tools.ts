/** What outlasts a cycle beside the board: notes, the ledger and files. */

import { z } from 'zod';
import { SWARM_ROLES } from '../../../common/swarms';
import { badInput, conflict, forbidden, notFound } from '../../core/failure';
import { handlesOf, updateAgent } from '../agent';
import { artifactContent, artifactsOf, putArtifact } from '../artifact';
import { updateCycle } from '../cycle';
import { ledgerText } from '../describe';
import { addSwarmEvent } from '../event';
import { ledgerOf, reviseLedger } from '../ledger';
import { line, optionalText, readingTool, swarmTool, text } from './tool';

/**
 * Counts the files that aren't reports. A report can still be stored when this many others exist.
 */
const MAX_ARTIFACTS = 200;
/**
 * In bytes of UTF-8. The schema below compares it with the length of the string, which is only a
 * first, coarser check.
 */
const MAX_ARTIFACT_BYTES = 1024 * 1024;
const TOO_LARGE = 'A file holds 1 MB at most. Split it, or store only what matters.';
const REPORT_NAME = 'report.md';

const name = line('The file’s name, such as benchmarks/run-1.csv.');

export const recordTools = [
  swarmTool({
    name: 'notes_write',
    roles: SWARM_ROLES,
    description: 'Replaces your notes, which are all that your next cycle will remember of this one.',
    input: {
      notesMd: optionalText(
        'What you did, what led nowhere, and what comes next. Keep what still matters of your old notes.',
      ),
    },
    effect: 'sets',
    call({ db, agent }, { notesMd }) {
      updateAgent(db, agent.id, { notes_md: notesMd });
      return 'Your notes are saved.';
    },
  }),
  readingTool({
    name: 'ledger_read',
    description: 'The orchestrator’s ledger, then the goal, your brief and your notes, all in full.',
    input: {},
    // The sections appear in the order of the keys. One without text is left out together with its
    // heading, so an agent without notes sees no empty "Your notes".
    call: ({ db, swarm, agent }) =>
      Object.entries({
        Ledger: ledgerText(ledgerOf(db, swarm.id)),
        Goal: swarm.goal,
        'Your brief': agent.brief,
        'Your notes': agent.notes_md,
      })
        .flatMap(([title, body]) => (body ? `## ${title}\n\n${body}` : []))
        .join('\n\n'),
  }),
  swarmTool({
    name: 'update_ledger',
    roles: ['orchestrator'],
    description:
      'Rewrites parts of the ledger that every agent reads, and records this cycle’s progress check. Each text that you give replaces the old one; the others stay.',
    input: {
      planMd: optionalText('The steps from here to the end.').optional(),
      factsMd: optionalText('What is established, each with its source or post.').optional(),
      guessesMd: optionalText('What is assumed and not checked.').optional(),
      openQuestionsMd: optionalText('What must still be found out.').optional(),
      progress: z
        .strictObject({
          isProgressBeingMade: z
            .boolean()
            .describe('Something was learned or built since your last cycle. True in the first.'),
          isInLoop: z.boolean().describe('The same work or talk keeps coming back.'),
          isRequestSatisfied: z.boolean().describe('The goal is met.'),
          nextFocus: text('What the swarm does next.'),
          reason: text('Why you judge so.'),
        })
        .optional(),
    },
    effect: 'sets',
    call({ db, swarm, cycle }, changes) {
      // Counts the fields that were given, not their content, so a text given as empty is still a
      // change.
      if (Object.keys(changes).length === 0) throw badInput('Give at least one of the four texts, or progress.');
      const { progress } = changes;
      // Either sign is enough: progress with a loop gives 1, no progress without a loop gives 1,
      // and only progress without a loop gives 0. The plus turns the boolean into that number. A
      // call without `progress` leaves the cycle's is_stuck as it was.
      if (progress) updateCycle(db, cycle.id, { is_stuck: +(!progress.isProgressBeingMade || progress.isInLoop) });
      return `The ledger is at revision ${reviseLedger(db, swarm.id, changes)}.`;
    },
  }),
  swarmTool({
    name: 'artifact_put',
    roles: SWARM_ROLES,
    description: `Stores a text file for the team and the people; the same name replaces. Nobody can see your folder. The swarm’s one report is ${REPORT_NAME}, of kind report, and only a synthesizer writes it.`,
    input: {
      name,
      content: z.string().min(1).max(MAX_ARTIFACT_BYTES, TOO_LARGE).describe('The whole text.'),
      kind: line('A word such as note, data, code or report.', 40).optional(),
    },
    effect: 'sets',
    call({ db, swarm, agent }, { name, content, kind: given }) {
      // The schema has counted UTF-16 units, and a character can take more bytes than units. A
      // text of 600,000 "é" passes there, yet has 1,200,000 bytes and is refused here, since the
      // limit is 1,048,576.
      if (Buffer.byteLength(content) > MAX_ARTIFACT_BYTES) throw badInput(TOO_LARGE);
      const all = artifactsOf(db, swarm.id);
      const old = all.find((artifact) => artifact.name === name);
      const isSynthesizer = agent.role === 'synthesizer';
      // Three things make the file a report: the kind asked for, in any case of letters; an
      // existing report under that name; or the fixed name when a synthesizer writes it. The
      // second keeps other roles from overwriting a report by calling it a note, and the third
      // makes report.md a report even if the synthesizer gives another kind or none.
      const isReport =
        given?.toLowerCase() === 'report' || old?.kind === 'report' || (isSynthesizer && name === REPORT_NAME);
      if (isReport && !isSynthesizer)
        throw forbidden('Only a synthesizer writes the report. Use another name and another kind, such as note.');
      // Only a new name can go over the limit. With 200 files stored, replacing one of them still
      // works, and so does storing the report.
      if (!isReport && !old && all.filter(({ kind }) => kind !== 'report').length >= MAX_ARTIFACTS) {
        throw conflict(`A swarm has ${MAX_ARTIFACTS} files at most. Replace one that artifact_list names.`);
      }
      // A report gets its kind in lower case whatever was typed, which the comparisons with
      // 'report' above rely on. Otherwise the given kind wins, then that of the file being
      // replaced, then note: a data file stored again without a kind stays data.
      const kind = isReport ? 'report' : (given ?? old?.kind ?? 'note');
      putArtifact(db, swarm.id, { name, kind, content, agentId: agent.id });
      addSwarmEvent(db, swarm.id, isReport ? 'report_stored' : 'artifact_stored', name, agent.id);
      return `${name} is stored as ${isReport ? 'the swarm’s report' : kind}.`;
    },
  }),
  readingTool({
    name: 'artifact_list',
    description: 'The stored files, the report among them.',
    input: {},
    call({ db, swarm }) {
      // Gives a function from an agent's id to its handle, made once for all the lines.
      const handle = handlesOf(db, swarm.id);
      const lines = artifactsOf(db, swarm.id).map(
        ({ name, kind, size, agentId }) => `${name} (${kind}, ${size} bytes, by ${handle(agentId!)})`,
      );
      return lines.join('\n') || 'There are no files yet.';
    },
  }),
  readingTool({
    name: 'artifact_get',
    description: 'The text of a stored file.',
    input: { name },
    call({ db, swarm }, input) {
      // The name must match exactly and is searched among this swarm's files only. The text is
      // then fetched by the id of the file found, so a name can't reach into another swarm.
      const artifact = artifactsOf(db, swarm.id).find(({ name }) => name === input.name);
      if (!artifact) throw notFound(`There is no file “${input.name}”. artifact_list gives the names.`);
      return artifactContent(db, artifact.id);
    },
  }),
];
