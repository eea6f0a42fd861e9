// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { rangeOf } from './light-up';

test.each([
  ['<p>Staging is <b>at port</b> <code>8443</code>.</p>', 'at port 8443', 'at port 8443'],
  ['<p>One</p><p>Two — “three”</p>', 'one two', 'OneTwo'],
  ['<p>Größe: 5 €</p>', 'Größe', 'Größe'],
  ['<p>Nothing</p>', 'else', undefined],
  ['<p>Nothing</p>', '…', undefined],
])('in %s the words “%s” light up', (html, words, lit) => {
  document.body.innerHTML = html;
  expect(rangeOf(document.body, words)?.toString()).toBe(lit);
});
