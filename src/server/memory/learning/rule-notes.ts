/** Notes that need no model. */

import type { MemoryKind } from '../../../common/memory';
import { oneLine } from '../../../common/shorten';
import { clip, sentencesOf } from '../../search/passages';
import { dayOf } from '../../search/words';
import type { Note, StoredLesson } from './lesson';
import { readsLikeOrders, steersLaterRuns } from './orders';

const MAX_TITLE = 120;
const MAX_REQUEST = 300;
const MAX_OPENING = 400;
const MAX_CONCLUSION = 4000;
const MAX_FILES = 15;

/** Its sentences without code blocks, headings, tables and the marks of bold words. */
const proseOf = (markdown: string) =>
  sentencesOf(
    markdown
      .replace(/```[\s\S]*?(?:```|$)/g, '')
      .replace(/^(?:#{1,6} |\|).*/gm, '')
      .replace(/^ *(?:[-*]|\d+\.) /gm, '')
      .replace(/(?<![\w/*`])\*\*([^\s/*][^*\n]*)\*\*/g, '$1'),
  );

export const titleOf = (text: string) => clip(proseOf(text)[0] ?? text.trim(), MAX_TITLE);

/** One note for each lasting change. What was only looked at, tried or said is over with its run. */
function runNotes(lesson: StoredLesson): Note[] {
  const { personName, agent, outcome, changes } = lesson;
  const isSwarm = lesson.source === 'swarm_summary';
  const request = clip(oneLine(lesson.request), MAX_REQUEST);
  const reply = lesson.reply ?? '';
  const opening = isSwarm ? clip(reply, MAX_CONCLUSION) : clip(proseOf(reply).slice(0, 3).join(' '), MAX_OPENING);
  const day = dayOf(lesson.at);
  const lead = outcome
    ? `${day}: “${request}” is finished. ${outcome}.`
    : `${day}: ${personName} asked ${agent?.name ?? (isSwarm ? 'a swarm' : 'an agent')}: “${request}”`;
  const note = { lesson, title: titleOf(lesson.request), isOrder: steersLaterRuns(request), isRecord: true as const };

  const handoff: Note = {
    ...note,
    isForRepo: false,
    kind: 'handoff',
    content: `${lead}\n\n${opening}`.trim(),
    gist: outcome ? `${request} finished ${outcome}` : `${request}\n${opening}`,
    isOrder: note.isOrder || readsLikeOrders(opening),
  };
  if (isSwarm) return [handoff, { ...handoff, isForRepo: true, kind: 'discovery' }];
  if (!changes) return outcome ? [handoff] : [];

  const { files, branch, prUrl } = changes;
  const more = files.length > MAX_FILES ? ` and ${files.length - MAX_FILES} more` : '';
  const named = files.slice(0, MAX_FILES).map((file) => `\`${file}\``);
  const lines = [
    files.length > 0 && `Changed ${named.join(', ')}${more}.`,
    prUrl ? `Pull request: ${prUrl}` : branch && `Branch: \`${branch}\``,
  ];
  const record = { ...note, isForRepo: true, kind: 'discovery' } as const;
  if (lesson.source === 'issue_outcome') {
    // Its next attempt needs the one, the repository the other.
    const gist = outcome ? handoff.gist : `${request}\n${named.join(' ')}`;
    return [handoff, { ...record, content: [lead, ...lines].filter(Boolean).join('\n\n'), gist }];
  }
  const content = [handoff.content, ...lines].filter(Boolean).join('\n\n');
  return [{ ...record, content, gist: handoff.gist, isOrder: handoff.isOrder }];
}

const WORTH_KEEPING: [MemoryKind, RegExp][] = [
  ['decision', /\b(?:decided|decision is|agreed|settled on|(?:we|we['’]re|we['’]ll|let['’]s) (?:go|going) with)\b/i],
  ['constraint', /\b(?:must|mustn['’]t|not allowed|(?:should|may|we) never)\b|^never\b(?! mind)/i],
  ['note', /\b(?:shipped|released|deployed|merged|went live)\b/i],
];

function postNotes(lesson: StoredLesson): Note[] {
  return proseOf(lesson.request).flatMap((sentence) => {
    const [kind] = WORTH_KEEPING.find(([, words]) => words.test(sentence)) ?? [];
    if (!kind || /[?？]$/.test(sentence) || sentence.split(/\s+/).length < 3) return [];
    const gist = clip(sentence, MAX_OPENING);
    const content = `${dayOf(lesson.at)}: ${lesson.personName} wrote: “${gist}”`;
    return { lesson, isForRepo: false, kind, title: titleOf(gist), content, gist, isOrder: readsLikeOrders(gist) };
  });
}

export const ruleNotes = (lesson: StoredLesson): Note[] =>
  lesson.source === 'chat_ingest' ? postNotes(lesson) : runNotes(lesson);
