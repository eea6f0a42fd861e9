import { type LinearImportResult, type LinearIssuePreview, parseLinearIdentifier } from '../../common/issues';
import { nameText } from '../../common/name-text';
import type { Person, ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { badInput, conflict, Failure, notFound } from '../core/failure';
import { transaction } from '../core/transaction';
import { checkBase, type WorkBase } from '../github/check-base';
import { LinearUnusable } from '../integrations/linear-api';
import { addBatchItem, type Batch, requireRoomInBatch } from './batch';
import { type Choices, fileIssue } from './create';
import { addIssueEvent, filedIssue, type IssueRow, issueById, issueOfTicket, updateIssue } from './issue';
import { type LinearTicket, linearFor } from './linear';
import { usualAgent } from './usual-agent';

/** How many tickets are asked for side by side. */
const AT_ONCE = 5;
const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

export async function searchLinear(
  ctx: ServerContext,
  person: Person,
  orgId: string,
  term: string,
): Promise<LinearIssuePreview[]> {
  const found = await linearFor(ctx, { orgId, personId: person.id }).search(term.trim());
  return found.map((each) => ({ ...each, alreadyImported: issueOfTicket(ctx.db, orgId, each.id) !== undefined }));
}

export interface LinearImport {
  /** Keys, ids or addresses, as people typed them. */
  identifiers: string[];
  repoUrl: string;
  startingRef: string;
  autoStart?: boolean;
  /** The providers that the run which asks is limited to, and whether it has nobody's personal connection. */
  providers?: string[];
  teamOnly?: boolean;
}

/** An id holds something that looks like a key. */
const ticketName = (text: string) => (UUID.test(text) ? text : (parseLinearIdentifier(text) ?? text));

/** Makes an issue of each ticket. One that fails holds up no other. */
export async function importTickets(
  ctx: ServerContext,
  person: Person,
  batch: Batch,
  wanted: LinearImport,
): Promise<LinearImportResult> {
  const linear = linearFor(ctx, {
    orgId: batch.org_id,
    personId: person.id,
    roomId: batch.room_id ?? undefined,
    providers: wanted.providers,
    teamOnly: wanted.teamOnly,
  });
  const names = [...new Set(wanted.identifiers.map((text) => ticketName(text.trim())).filter(Boolean))];
  if (names.length === 0) throw badInput('Add Linear identifiers (e.g. PER-9) or pick issues from search');
  const base = await checkBase(ctx, batch.org_id, wanted.repoUrl, wanted.startingRef);
  const choices = { ...(await usualAgent(ctx, person, batch.org_id)), autoStart: wanted.autoStart };

  const result: LinearImportResult = { created: [], skipped: [], errors: [] };
  /** A key and an id may mean one ticket. */
  const seen = new Set<string>();
  /** Once it is known, Linear isn't asked any more. */
  let unusable: LinearUnusable | undefined;
  for (let at = 0; at < names.length; at += AT_ONCE) {
    const part = names.slice(at, at + AT_ONCE);
    const answers = await Promise.allSettled(
      part.map((name) => (unusable ? Promise.reject(unusable) : linear.ticket(name))),
    );
    const failures = answers.flatMap((answer) => (answer.status === 'rejected' ? [answer.reason] : []));
    unusable ??= failures.find((failure) => failure instanceof LinearUnusable);
    if (unusable && at === 0 && failures.length === part.length) throw unusable;
    for (const [index, answer] of answers.entries()) {
      const ticket = answer.status === 'fulfilled' ? answer.value : null;
      const identifier = ticket?.identifier ?? part[index]!.slice(0, 100);
      try {
        if (answer.status === 'rejected') throw answer.reason;
        if (!ticket) throw notFound('Linear has no such ticket, or the connection can’t see it.');
        if (seen.has(ticket.id)) continue;
        seen.add(ticket.id);
        const { outcome, issue } = takeTicket(ctx, person, batch, ticket, base, choices);
        result[outcome].push(filedIssue(issue));
      } catch (error) {
        if (!(error instanceof Failure)) throw error;
        result.errors.push({ identifier, error: `${identifier}: ${error.message}` });
        addBatchItem(ctx.db, batch, {
          externalIdentifier: identifier,
          title: ticket?.title ?? identifier,
          outcome: 'failed',
        });
      }
    }
  }
  return result;
}

function takeTicket(
  ctx: ServerContext,
  person: Person,
  batch: Batch,
  ticket: LinearTicket,
  base: WorkBase,
  choices: Choices,
) {
  const { db } = ctx;
  const { id, identifier, url } = ticket;
  const known = issueOfTicket(db, batch.org_id, id);
  if (!known) requireRoomInBatch(db, batch);
  const from = { org_id: batch.org_id, linear_id: id, linear_key: identifier, linear_url: url };
  const how = `Imported from Linear by ${person.name}`;
  const text = {
    // Whoever wrote the ticket.
    text_by: '',
    title: nameText.parse(ticket.title).slice(0, 300) || identifier,
    description: ticket.description.slice(0, 100_000),
    priority: ticket.priority,
  };
  return transaction(ctx, () => {
    const outcome = known ? ('skipped' as const) : ('created' as const);
    const issue = known
      ? takeNewText(db, person, known, text)
      : fileIssue(ctx, person, { ...base, ...text, ...from }, { ...choices, how });
    addBatchItem(db, batch, { issueId: issue.id, externalIdentifier: identifier, title: issue.title, outcome });
    return { outcome, issue };
  });
}

/** Whoever imports a ticket again expects that agents go by what it says now. */
function takeNewText(
  db: Database,
  person: Person,
  issue: IssueRow,
  text: Pick<IssueRow, 'text_by' | 'title' | 'description' | 'priority'>,
): IssueRow {
  const isNew = issue.title !== text.title || issue.description !== text.description;
  if (isNew && issue.attempt > 0) {
    throw conflict(
      'An agent has begun with its earlier text, which the issue keeps. Write what is new into the issue’s writeup: the next attempt reads that.',
    );
  }
  if (issue.attempt === 0) updateIssue(db, issue.id, text);
  if (isNew) addIssueEvent(db, issue.id, 'text_updated', `From Linear, by ${person.name}`);
  return issueById(db, issue.id)!;
}
