import { expect, test } from 'vitest';
import { answeredBy, readAnswers, writeAnswers } from './answers';

const card = (...questions: string[]) => questions.map((question, at) => ({ id: `q${at}`, question }));
const TWINS = ['From', 'To'].map((header) => ({ id: header, header, question: 'Which folder?' }));
const CARDS = [card('Which queue?', 'How long?'), card('Which branch?'), TWINS];

test.each<[string, Record<string, string>]>([
  ['one answer', { 'Which branch?': 'main' }],
  ['the second question alone', { 'How long?': 'A day' }],
  ['blank lines and asterisks', { 'Which queue?': 'Mine:\n\n**not** theirs\n\n**Why?**\nSo.', 'How long?': 'A day' }],
  ['two questions with the same words', { 'From: Which folder?': 'old', 'To: Which folder?': 'new' }],
])('what answers an agent is read as it was given: %s', (_what, given) => {
  const text = writeAnswers(Object.entries(given).map(([question, answer]) => ({ question, answer })));
  const answers = readAnswers(text, answeredBy(text, CARDS)!)!;
  expect(Object.fromEntries(answers.map(({ question, answer }) => [question, answer]))).toEqual(given);
});

test.each(['**Which city?**\nOslo', '**Which queue?** I asked that.', 'The same as before.'])(
  'other words stay as they were typed: %s',
  (text) => expect(answeredBy(text, CARDS)).toBeUndefined(),
);
