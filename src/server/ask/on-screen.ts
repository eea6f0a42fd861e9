/** A question on the Ask screen, whose answer is streamed. */
import type { OutgoingHttpHeaders } from 'node:http';
import type { FastifyReply } from 'fastify';
import type { AskRequest } from '../../common/api/ask';
import { isAppPath } from '../../common/app-path';
import type { AskStreamEvent } from '../../common/ask';
import { ARDIX_NAME } from '../../common/spaces';
import type { Person, ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { sentenceFor } from '../core/failure';
import { transaction } from '../core/transaction';
import { untilClosed } from '../core/until-closed';
import { issueFor } from '../issues/issue';
import { requireRoomRole } from '../rooms/room';
import { answerQuestion } from './answer';
import { clockOf, noteTimeZone } from './asker-clock';
import { type Found, isWebAddress } from './found';
import { pinnedSource } from './pinned';
import { MAX_EARLIER, type Said } from './prompt';
import { namesIn, readQuestion } from './question';
import { admitQuestion, closeQuestion } from './question-log';
import { type Reach, reachOf } from './reach';
import { addToThread, createThread, lastQuestionOf, messagesOf, saveQuestion, threadFor } from './thread';
import { causeOf, underWay } from './under-way';

function pinnedOf(db: Database, person: Person, { pinned, roomId, issueId }: AskRequest): Found | undefined {
  // Room and issue are looked up even if nothing is pinned, so that a refusal by either lookup
  // still ends the request.
  const room = roomId ? requireRoomRole(db, person, roomId, 'read').room : undefined;
  const issue = issueId ? issueFor(db, person, issueId) : undefined;
  if (!pinned) return undefined;
  const { kind, title, snippet, href } = pinned;
  // The room's page goes before the issue's. It stands in when the address sent along is neither a
  // web address nor a path of the app; without room and issue there is no address.
  const page = (room && `/room/${room.id}`) ?? (issue && `/issues/${issue.id}`);
  return pinnedSource(snippet, {
    kind,
    title,
    id: room?.id ?? issue?.id,
    href: isWebAddress(href) || isAppPath(href) ? href : page,
    places: room && [`room:${room.id}`],
  });
}

/** An earlier answer that drew on what is out of reach by now would bring it back in. */
const earlierIn = (db: Database, threadId: string, person: Person, reach: Reach): Said[] =>
  messagesOf(db, threadId, MAX_EARLIER)
    .filter(({ places }) => places.flat().every(reach.reads))
    .map(({ message: { role, content } }) => ({ who: role === 'user' ? person.name : ARDIX_NAME, text: content }));

function openStream(reply: FastifyReply): (event: AskStreamEvent) => void {
  // From here on Fastify sends nothing by itself. Headers that were set on the reply must
  // therefore be copied by hand, and the caller has to end the response.
  const { raw } = reply.hijack();
  raw.writeHead(200, {
    ...(reply.getHeaders() as OutgoingHttpHeaders),
    'content-type': 'text/event-stream; charset=utf-8',
    // Nor may a proxy hold the pieces back.
    'cache-control': 'no-store, no-transform',
    'x-accel-buffering': 'no',
  });
  return (event) => {
    // JSON writes a line break within a text as \n, so the blank line that ends an event can't
    // turn up inside one.
    raw.write(`data: ${JSON.stringify(event)}\n\n`);
    // Else it waits for the end of this turn of the loop, in which the search runs.
    raw.socket?.uncork();
  };
}

/** A refusal is thrown before the stream begins, with nothing stored. */
export async function askOnScreen(
  ctx: ServerContext,
  person: Person,
  orgId: string,
  request: AskRequest,
  reply: FastifyReply,
): Promise<void> {
  const { db } = ctx;
  const { question } = request;
  const asker = { orgId, personId: person.id };
  noteTimeZone(ctx, person.id, request.timeZone);
  const clock = clockOf(ctx, person.id);
  const pinned = pinnedOf(db, person, request);
  const reach = reachOf(db, asker);
  // Thread, log entry and question are stored together or not at all: if admitQuestion throws, a
  // thread created just before it goes as well. What is left in "asked" is handed on to
  // answerQuestion as it is.
  const { threadId, entry, userMessageId, ...asked } = transaction(ctx, () => {
    const threadId = request.threadId ? threadFor(db, asker, request.threadId).id : createThread(db, asker, question);
    const entry = admitQuestion(db, asker, question, request);
    // Read before the new message is added below, or the question would stand among its own
    // earlier ones.
    const earlier = earlierIn(db, threadId, person, reach);
    const reading = { clock, asker: person.id, names: namesIn(db, reach) };
    // What was asked before an update isn't stored in today's form.
    const before = earlier.findLast(({ who }) => who === person.name);
    // This has to come before saveQuestion, or the question would be taken for the one before it.
    // If none is stored, the person's newest message among the earlier ones is read anew.
    const last = lastQuestionOf(db, threadId) ?? (before && readQuestion(before.text, reading));
    const read = readQuestion(question, reading, { pinned: pinned?.text, last });
    saveQuestion(db, threadId, read);
    const userMessageId = addToThread(db, threadId, { role: 'user', content: question }).id;
    return { threadId, entry, userMessageId, earlier, question: read, clock };
  });

  const left = untilClosed(reply);
  const send = openStream(reply);
  // Whoever began a new thread learns its id here, before any of the answer.
  send({ type: 'meta', userMessageId, threadId });
  await underWay(ctx, threadId, async (stopped) => {
    // Either signal ends the work, but they are kept apart: once the connection is gone, nobody is
    // there to be told of an error.
    const signal = AbortSignal.any([left, stopped]);
    let hasText = false;
    function onEvent(event: AskStreamEvent): void {
      // Stays true from the first piece of text on; the catch below goes by it.
      hasText ||= event.type === 'delta';
      send(event);
    }
    try {
      const { found, ...answer } = await answerQuestion({ ...asked, ctx, reach, pinned, signal, onEvent });
      send({ type: 'status', stage: 'saving' });
      const done = transaction(ctx, () => {
        // Time has passed since the thread was looked up. If this throws now, no answer is stored
        // and the catch closes the log entry.
        threadFor(db, asker, threadId);
        const places = found.map((each) => each.places);
        // The places of each source are kept with the answer, since earlierIn checks them at the
        // next question. An answer drawn from two rooms drops out as soon as one can't be read; a
        // message without places always stays.
        const message = addToThread(db, threadId, { ...answer, role: 'assistant' }, places);
        closeQuestion(db, entry, answer.receipt.outcome, answer.citations.length);
        return { message, thread: threadFor(db, asker, threadId) };
      });
      // Sent only after the transaction, so that no answer is reported as done that wasn't saved.
      send({ type: 'done', ...done });
    } catch (error) {
      // The log entry is closed in any case. Stopped after the first piece it counts as
      // "answered"; stopped before that, or failed without a stop, as "error".
      if (!left.aborted) send({ type: 'error', error: sentenceFor(causeOf(error, signal)) });
      // Whoever stops an answer that has begun has had it.
      closeQuestion(db, entry, signal.aborted && hasText ? 'answered' : 'error');
    }
  });
  // Reached after an answer and after a caught failure alike, as the catch doesn't throw the error
  // on.
  reply.raw.end();
}
