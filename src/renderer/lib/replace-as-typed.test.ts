// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { showText } from './replace-as-typed';

test.each([
  ['a text that comes back in front', 'And then| we', 'Go on\n\nAnd then| we'],
  ['words from another window behind', 'And| then', 'And| then we go'],
  ['lines above and below', 'One\nTwo| is\nThree', 'Top\n\nOne\nTwo| is\nThree\nLast'],
  ['sentences around', 'One. Two| is. Three.', 'One, first. Two| is. Three, last.'],
  ['another sentence before its last one, and one behind', 'One. Two| is.', 'One, first. Two| is. Three.'],
  ['other words around and none of its own', 'One\nTwo is| here\nThree\n', 'Top\nOne\n|Three\nLast\n'],
  ['lines above, and fewer below', 'One\nTwo\nThree| is\nFour', 'Top\nTwo\nThree| is'],
  ['a text that has gone', 'Go on|', '|'],
])('whoever writes stays at their words when a field gets %s', (_, before, after) => {
  const field = document.createElement('textarea');
  const place = (marked: string) => [marked.replace('|', ''), marked.indexOf('|')] as const;
  const [value, caret] = place(before);
  document.body.append(field);
  field.value = value;
  field.focus();
  field.setSelectionRange(caret, caret);
  showText(field, place(after)[0]);
  expect([field.value, field.selectionEnd]).toEqual(place(after));
});

test.each([
  ['😁 Hi', '😀 Yes\n\n😁 Hi'],
  ['Oh 👍🏽', 'Oh 👍🏿'],
  ['Oh 🇩🇪', 'Oh 🇫🇪'],
])('%j becomes %j without a half of an emoji being typed, which the browser puts elsewhere', (before, after) => {
  const field = document.createElement('textarea');
  document.body.append(field);
  field.value = before;
  field.focus();
  const type = vi.fn();
  document.execCommand = type;
  showText(field, after);
  Reflect.deleteProperty(document, 'execCommand');
  expect(field.value).toBe(after);
  expect(type).not.toHaveBeenCalled();
});
