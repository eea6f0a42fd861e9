import { HOUR_MS } from '../../common/durations';
import { isSpaceMessage } from '../../common/message-kinds';
import { roomTools } from '../agent-tools/tools';
import type { Feature } from '../core/app';
import { every } from '../core/timers';
import { usageCounters } from '../keys/usage-counters';
import { chatCommands } from '../room-agents/commands';
import { onRoomConnection } from '../rooms/connections';
import { noteTimeZone } from './asker-clock';
import { capture, isPost } from './capture/capture';
import { captureOlderMessages } from './capture/older-messages';
import { reindexUnspacedTexts } from './capture/unspaced-texts';
import { closeLostQuestions, deleteOldQuestions, questionsToday } from './question-log';
import { askCommand, takeQuestion } from './rooms/answer-in-room';
import { isOfArdix } from './rooms/conversation';
import { considerPost } from './rooms/step-in';
import { askRoutes } from './routes';
import { askAdditions, askMigrations } from './schema';
import { askOptionsOf } from './settings';
import { finishedWorkTools } from './tools';
import { stopAnswers } from './under-way';

/** Ardix, who answers questions from what the team has recorded, and names the sources. */
export const ask: Feature = {
  name: 'ask',
  migrations: askMigrations,
  additions: askAdditions,
  register(api, ctx) {
    const { db, events } = ctx;
    askRoutes(api, ctx);
    chatCommands(ctx).set('ask', askCommand(ctx));
    roomTools(ctx).push(finishedWorkTools(ctx));
    usageCounters(ctx).push((orgId, personId) => ({
      askQuestionsToday: questionsToday(db, { orgId, personId }).usedToday,
      askQuestionsDailyCap: askOptionsOf(db, orgId).dailyLimitOverride ?? undefined,
    }));

    onRoomConnection(ctx, ({ socket, person }) => noteTimeZone(ctx, person.id, socket.handshake.query.timeZone));

    events.on('message-settled', (message) => {
      // People's posts come by their own event, once however many agents they went to.
      if (!isPost(message)) capture(db, message);
      if (isOfArdix(message) && isSpaceMessage(message)) considerPost(ctx, message);
    });
    events.on('space-post', (post) => {
      if (isSpaceMessage(post)) takeQuestion(ctx, post);
      capture(db, post);
      considerPost(ctx, post);
    });
    events.on('listening', captureOlderMessages(ctx));
    events.on('listening', reindexUnspacedTexts(ctx));

    closeLostQuestions(db);
    every(ctx, HOUR_MS, () => deleteOldQuestions(db));
    ctx.onClose(() => stopAnswers(ctx, 'The server is stopping. Ask again in a moment.'));
  },
};
