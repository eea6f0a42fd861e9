/** Notes that need no model. */

import type { MemoryKind } from '../../../common/memory';
import { oneLine } from '../../../common/shorten';
import { clip, sentencesOf } from '../../search/passages';
import { dayOf, wordsOf } from '../../search/words';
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

/** What a swarm concluded, for itself and for the team. */
function swarmNotes(lesson: StoredLesson): Note[] {
  const request = clip(oneLine(lesson.request), MAX_REQUEST);
  const conclusion = clip(lesson.reply ?? '', MAX_CONCLUSION);
  const note: Note = {
    lesson,
    title: titleOf(lesson.request),
    isForRepo: false,
    kind: 'handoff',
    content: `${dayOf(lesson.at)}: ${lesson.personName} asked a swarm: “${request}”\n\n${conclusion}`.trim(),
    gist: `${request}\n${conclusion}`,
    isOrder: steersLaterRuns(request) || readsLikeOrders(conclusion),
    isRecord: true,
  };
  return [note, { ...note, isForRepo: true, kind: 'discovery' }];
}

/** Its first sentences, without a "Done!" before them. */
function openingOf(reply: string): string {
  const sentences = proseOf(reply);
  const start = sentences.findIndex((sentence) => sentence.split(/\s+/).length > 2);
  return start < 0 ? '' : sentences.slice(start, start + 3).join(' ');
}

const MENTIONS = /^(?:@\S+\s+)+/;
/** With fewer words, like "Mend it", a sentence says nothing by itself. */
const MIN_WORDS = 3;
const wishIn = (request: string) =>
  proseOf(request.replace(MENTIONS, '')).find((sentence) => wordsOf(sentence).length >= MIN_WORDS);

/** One note for each lasting change. What was only looked at, tried or said is over with its run. */
function runNotes(lesson: StoredLesson): Note[] {
  const { outcome, changes, reply = '' } = lesson;
  const request = clip(oneLine(lesson.request).replace(MENTIONS, ''), MAX_REQUEST);
  const opening = clip(openingOf(reply), MAX_OPENING);
  if (!changes && !(outcome && opening)) return [];

  const { files, branch, prUrl } = changes ?? { files: [] };
  const more = files.length > MAX_FILES ? ` and ${files.length - MAX_FILES} more` : '';
  const named = files.slice(0, MAX_FILES).map((file) => `\`${file}\``);
  const text = [
    outcome && `${outcome}.`,
    opening || (!outcome && `“${request}”.`),
    files.length > 0 && `Changed ${named.join(', ')}${more}${branch && !prUrl ? ` on \`${branch}\`` : ''}.`,
    prUrl && `Pull request: ${prUrl}`,
  ];
  return [
    {
      lesson,
      title: titleOf(outcome ? request : (wishIn(lesson.request) ?? (opening || request))),
      isForRepo: true,
      kind: 'discovery',
      content: `${dayOf(lesson.at)}: ${text.filter(Boolean).join(' ')}`,
      gist: outcome ? `${request} finished ${outcome}` : `${request}\n${opening}`,
      isOrder: steersLaterRuns(request) || readsLikeOrders(opening),
      isRecord: true,
    },
  ];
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

const RULES = { chat_ingest: postNotes, swarm_summary: swarmNotes, issue_outcome: runNotes, auto_run: runNotes };

export const ruleNotes = (lesson: StoredLesson): Note[] => RULES[lesson.source](lesson);
