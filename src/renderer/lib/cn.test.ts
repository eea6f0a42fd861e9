import { expect, test } from 'vitest';
import { cn } from './cn';

test.each([
  ['a caller overrides a default', ['px-2 py-1', 'px-4'], 'py-1 px-4'],
  ['our text sizes are no colours', ['text-ui text-muted', 'text-danger-text'], 'text-ui text-danger-text'],
  ['our text sizes override each other', ['text-ui', 'text-2xs'], 'text-2xs'],
  ['our shadows override each other', ['shadow-raised', 'shadow-pop'], 'shadow-pop'],
  ['lists, records and empty values', [['flex', null], { hidden: false, grow: true }, undefined, ''], 'flex grow'],
])('%s', (_name, classes, expected) => {
  expect(cn(...classes)).toBe(expected);
});
