/*
 * Pins down how loosely shaped arguments become questions: which entries drop out, which ids the
 * others get, and which tools may ask with a plain argument.
 */
import { expect, it } from 'vitest';
import { parseQuestionToolArgs, questionsFromToolCall } from './questions';

it('reads a list of questions', () => {
  // The blank third entry drops out but still uses up its number, so the fourth would be `q-4`
  // without an id of its own. The options `{ value: 1 }` and 7 have no label and drop out too.
  const questions = [
    ' Which one? ',
    { id: '', prompt: 'How?', header: ' Way ', options: ['a', { text: 'b', description: ' c ' }, { value: 1 }, 7] },
    { question: ' ' },
    { id: 9, title: 'When?', multiSelect: 1, options: [{}] },
  ];
  expect(parseQuestionToolArgs({ questions })).toEqual([
    { id: 'q-1', question: 'Which one?' },
    {
      id: 'q-2',
      question: 'How?',
      header: 'Way',
      options: [{ label: 'a' }, { label: 'b', description: 'c' }],
      multiSelect: false,
    },
    { id: '9', question: 'When?', multiSelect: true },
  ]);
});

it('asks people only what is meant for people', () => {
  const asked = { id: 'q-1', question: 'Go on?', multiSelect: false };
  expect(questionsFromToolCall('AskUserQuestion', { question: 'Go on?' })).toEqual([asked]);
  expect(questionsFromToolCall('anyTool', { questions: [{ question: 'Go on?' }] })).toEqual([asked]);
  expect(questionsFromToolCall('WebSearch', { query: 'Go on?' })).toEqual([]);
  // `prompt` is ignored because `Task` is no question tool, and a `questions` that is no list
  // gives none.
  expect(questionsFromToolCall('Task', { prompt: 'Go on?', questions: 'none' })).toEqual([]);
  // The first key that is there decides.
  expect(questionsFromToolCall('AskUserQuestion', { question: '', prompt: 'Go on?' })).toEqual([]);
});
