/*
 * Registers the HTTP endpoints for questions, their threads, settings, digest, audit and feedback,
 * and for the log of unasked decisions in a room. Handlers under a workspace resolve it from the
 * caller and the path before they touch its data, and those for managers check that first. Most go
 * through serve, which sends what a handler returns; asking is registered on the api directly,
 * because it is given the reply to write to.
 */
import { z } from 'zod';
import { askEndpoints, askRequest } from '../../common/api/ask';
import type { AskSettingsResponse } from '../../common/ask';
import type { App, Person, ServerContext } from '../core/app';
import { requireUnchanged } from '../core/edited-from';
import { serve } from '../core/serve';
import { readerOf } from '../memory/reader';
import { modelProvider } from '../model/ask-model';
import { requireRoomRole } from '../rooms/room';
import { isManager, requireManager, workspaceOf } from '../workspaces/workspace-of';
import { digestFor } from './digest';
import { giveFeedback } from './feedback';
import { askOnScreen } from './on-screen';
import { type Asker, deleteOldQuestions, loggedQuestions, questionsToday } from './question-log';
import { decisionsIn } from './rooms/ambient-log';
import { askOptionsOf, saveAskOptions } from './settings';
import { asOpenNow, deleteThread, messagesOf, threadFor, threadsOf } from './thread';
import { stopAnswers } from './under-way';

type Call = { person: Person; params: { orgId: string } };

export function askRoutes(api: App, ctx: ServerContext): void {
  const { db } = ctx;
  const workspace = ({ person, params }: Call) => workspaceOf(db, person, params.orgId);
  // Builds the asker from the workspace that was looked up and the caller, and takes no person
  // from the request's path or body.
  const asker = (call: Call): Asker => ({ orgId: workspace(call).id, personId: call.person.id });

  function settingsFor(call: Call): AskSettingsResponse {
    const provider = modelProvider(ctx);
    // Without a model provider the settings still name "anthropic", and modelConfigured is false.
    // The two have to be read together.
    return {
      settings: { ...askOptionsOf(db, workspace(call).id), provider: provider ?? 'anthropic' },
      canManage: isManager(workspace(call)),
      ...questionsToday(db, asker(call)),
      modelConfigured: provider !== null,
      // This server keeps the team's memory itself.
      brainConfigured: true,
    };
  }

  serve(api, askEndpoints, {
    'GET /ask-nuvra/:orgId/settings': settingsFor,
    'PATCH /ask-nuvra/:orgId/settings': (call) => {
      const { id } = requireManager(workspace(call));
      // editedFrom only serves the comparison below and must not be saved among the options.
      const { editedFrom, ...patch } = call.body;
      // Compared before saving, so that an edit made from outdated settings doesn't overwrite
      // somebody else's.
      requireUnchanged(askOptionsOf(db, id), editedFrom);
      saveAskOptions(db, id, patch);
      // Comes after saving, as the patch may have changed retentionDays.
      deleteOldQuestions(db);
      return settingsFor(call);
    },
    'GET /ask-nuvra/:orgId/threads': (call) => ({ threads: threadsOf(db, asker(call)) }),
    'GET /ask-nuvra/:orgId/threads/:threadId': (call) => {
      const { orgId, personId } = asker(call);
      // The thread is looked up for this asker and not by its id alone. The messages are then read
      // by the id of the thread that was found.
      const thread = threadFor(db, { orgId, personId }, call.params.threadId);
      const { reads } = readerOf(db, orgId, personId);
      // The messages were stored earlier, while reads is what the asker may read at this moment.
      // Passing them through asOpenNow fits old answers to today's access.
      return { thread, messages: messagesOf(db, thread.id).map((stored) => asOpenNow(stored, reads)) };
    },
    'DELETE /ask-nuvra/:orgId/threads/:threadId': (call) => {
      const { id } = threadFor(db, asker(call), call.params.threadId);
      // The thread goes first, then the answers still under way for it are stopped with this
      // sentence.
      deleteThread(db, id);
      return stopAnswers(ctx, 'This conversation was deleted.', id);
    },
    'GET /ask-nuvra/:orgId/digest': (call) => digestFor(ctx, asker(call)),
    'GET /ask-nuvra/:orgId/audit': (call) => {
      const { id } = requireManager(workspace(call));
      // Clears out old questions before reading, so that the audit doesn't list any that are due
      // to go.
      deleteOldQuestions(db);
      return { rows: loggedQuestions(db, id) };
    },
    'POST /ask-nuvra/:orgId/messages/:messageId/feedback': (call) =>
      giveFeedback(ctx, call.person, workspace(call).id, call.params.messageId, call.body),

    'GET /rooms/:roomId/spaces/ambient-decisions': ({ person, params, query }) => {
      // Asks for the "work" role in the room, so a viewer doesn't get the log.
      const { room } = requireRoomRole(db, person, params.roomId, 'work');
      return { decisions: decisionsIn(db, room.id, query.limit) };
    },
  });

  api.post(
    '/ask-nuvra/:orgId/ask',
    { schema: { params: z.object({ orgId: z.string() }), body: askRequest } },
    (request, reply) => askOnScreen(ctx, request.person, workspace(request).id, request.body, reply),
  );
}
