// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { reasonLabel, when } from './ambient-log';
import { editableTarget } from './editable-target';

test('tells reasons, also new ones, and when it was', () => {
  expect(['no_source', 'some_new_code'].map(reasonLabel)).toEqual(['No sources found', 'some new code']);
  const now = new Date(2025, 4, 2, 12).getTime();
  const ago = [-5, 59, 61 * 60, 25 * 3600].map((seconds) => when(now - seconds * 1000, now));
  expect(ago).toEqual(['just now', 'just now', '1h ago', new Date(2025, 4, 1, 11).toLocaleString()]);
});

test('text in a field is not for questions', () => {
  document.body.innerHTML = '<textarea>a</textarea><p>b</p><div contenteditable="true"><b>c</b></div>';
  const texts = ['textarea', 'p', 'b'].map((name) => document.querySelector(name)!.firstChild);
  expect([...texts, null].map(editableTarget)).toEqual([true, false, true, false]);
});
