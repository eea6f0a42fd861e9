/*
 * Starts answering questions with the workbook reader as soon as it loads.
 */
import { answerQuestions } from './ask-worker';
import { readWorkbook } from './read-workbook';

answerQuestions(readWorkbook);
