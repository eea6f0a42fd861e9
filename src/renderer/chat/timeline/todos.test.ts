import { describe, expect, test } from 'vitest';
import type { ChatMessage } from '../../../common/chat';
import { messageHasTodos, resolveMessageTodos, todoSummary } from './todos';

const call = (content: string, fields: Partial<ChatMessage> = {}): ChatMessage => ({
  id: 'm',
  roomId: 'r',
  ts: 0,
  role: 'tool',
  toolName: 'TodoWrite',
  content,
  ...fields,
});
const read = (content: string) =>
  resolveMessageTodos(call(content)).map(({ id, content, status }) => `${id} ${content} ${status}`);

const whole = '{"id":"1","content":"Say \\"hi\\"","status":"TODO_STATUS_COMPLETED"}';

describe('lists out of what tools write', () => {
  test.each<[string, string, string[]]>([
    [
      'other names',
      '{"items":[{"text":"a"},{"title":"b","status":"in progress"}]}',
      ['todo-1 a pending', 'todo-2 b in_progress'],
    ],
    ['a bare list', '[{"content":"a","status":"Done"}]', ['todo-1 a completed']],
    [
      'skipped ones count',
      '[{"content":"a"},{"content":" "},{"content":"c","status":"blocked"}]',
      ['todo-1 a pending', 'todo-3 c pending'],
    ],
    ['cut off', `{"todos":[${whole},{"id":"2","content":"Bye","sta`, ['1 Say "hi" completed']],
    [
      'cut off early',
      '{"todos":[{"content":"a","status":"done"},{"content":"b"',
      ['todo-1 a pending', 'todo-2 b pending'],
    ],
    ['prose around nothing', 'Updated the list', []],
    ['no JSON at all', '{"todos": oh', []],
  ])('%s', (_what, content, todos) => expect(read(content)).toEqual(todos));
});

test.each<[string, ChatMessage, boolean]>([
  ['a to-do tool', call(''), true],
  ['any tool with a list', call('', { toolName: 'x', todos: [{ id: '1', content: 'a', status: 'pending' }] }), true],
  ['a list in the arguments', call(' {"merge":true,"todos" : []}', { toolName: 'x' }), true],
  ['a file that speaks of one', call('{"output":"{\\"todos\\": []}"}', { toolName: 'Read' }), false],
])('%s', (_what, message, has) => expect(messageHasTodos(message)).toBe(has));

test.each([
  ['{"todos":[{"content":"a","status":"done"},{"content":"b","status":"active"}]}', '1/2 complete · 1 active'],
  ['[{"content":"a"}]', '0/1 complete'],
  ['{"todos":', 'Updating todos'],
  ['Two todos updated', 'Two todos updated'],
  ['', 'Updating todos'],
])('%s is summed up', (content, summary) => expect(todoSummary(call(content))).toBe(summary));
