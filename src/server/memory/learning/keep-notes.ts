import type { ServerContext } from '../../core/app';
import type { NewMemory } from '../memory';
import { isPrivate, putsInForce, readerOf } from '../reader';
import { repoKeyFor } from '../repos';
import type { Tag } from '../tags';
import { keepFact, knownAs } from './keep-fact';
import type { Note, StoredLesson } from './lesson';

/** The runs of one batch make one handoff, and one note on what changed. */
function joined(facts: NewMemory[]): NewMemory {
  const different = [...new Map(facts.map((fact) => [fact.gists![0], fact])).values()];
  return {
    ...different.at(-1)!,
    content: different.map(({ content }) => content).join('\n\n'),
    gists: different.flatMap(({ gists }) => gists!),
    evidence: [...new Set(different.flatMap(({ evidence }) => evidence!))],
  };
}

/** Stores what was made of the lessons of one place, each note where it may go. Call it in a transaction. */
export function keepNotes(ctx: ServerContext, lessons: StoredLesson[], notes: Note[]): void {
  const { db } = ctx;
  const { orgId, place, source, repoUrl } = lessons.at(-1)!;
  // A guest's run has nothing of the workspace, and gives it nothing.
  const staysInPlace =
    isPrivate(db, place) ||
    lessons.some(({ wasPrivate, personId }) => wasPrivate || !readerOf(db, orgId, personId ?? '').role);
  const repoKey = repoKeyFor(db, orgId, repoUrl);
  const repo: Tag | null = repoKey ? `repo:${repoKey}` : null;
  const isSwarm = source === 'swarm_summary';
  const wider = staysInPlace ? null : (repo ?? (isSwarm ? 'shared' : null));
  const origin = {
    reads: ['shared', place, repo ?? place] as Tag[],
    runIds: lessons.flatMap(({ runId }) => runId ?? []),
  };

  const isInForce = (tag: Tag, { personId, orders = 'person' }: StoredLesson) =>
    putsInForce(ctx, readerOf(db, orgId, personId ?? ''), tag, orders);

  const factOf = ({ lesson, sources = [lesson], isForRepo, isOrder, gist, ...text }: Note): NewMemory => {
    const tag = (isForRepo && wider) || place;
    const isProposal = isOrder || (isSwarm && tag !== place) || !sources.every((each) => isInForce(tag, each));
    const { personId, personName, agent, changes } = lesson;
    return {
      ...text,
      orgId,
      tag,
      status: isProposal ? 'proposed' : 'active',
      source,
      repoKey,
      author: { id: personId ?? undefined, name: personName, agentId: agent?.id },
      evidence: [place, ...(changes?.prUrl ? [changes.prUrl] : [])],
      gists: [gist],
    };
  };

  const together = new Map<string, NewMemory[]>();
  for (const note of notes) {
    if (note.isRecord && note.isForRepo && !wider) continue;
    const fact = factOf(note);
    if (!note.isRecord || lessons.length === 1) keepFact(ctx, fact, origin);
    else if (knownAs(ctx, fact, origin) === undefined) {
      const key = `${fact.tag} ${fact.status}`;
      together.set(key, [...(together.get(key) ?? []), fact]);
    }
  }
  for (const facts of together.values()) keepFact(ctx, joined(facts), origin);
}
