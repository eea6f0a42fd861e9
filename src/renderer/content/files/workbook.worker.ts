import { answerQuestions } from '../../lib/ask-worker';
import { readWorkbook } from './read-workbook';

answerQuestions(readWorkbook);
