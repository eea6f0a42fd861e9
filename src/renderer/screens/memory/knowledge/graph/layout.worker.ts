/*
 * Answers questions sent to this worker thread with the graph layout.
 */
import { answerQuestions } from '../../../../lib/ask-worker';
import { layout } from './layout';

answerQuestions(layout);
