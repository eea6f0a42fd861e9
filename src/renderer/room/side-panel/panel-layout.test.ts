// @vitest-environment jsdom
import { beforeEach, expect, test } from 'vitest';
import { normalizeAgentLabel } from './agent-label';
import { readCollapsed, readStoredCollapsed, readStoredWidth, WIDTH_KEY, writeCollapsed } from './panel-layout';

beforeEach(() => localStorage.clear());

test.each([
  [null, 260],
  ['', 260],
  ['wide', 260],
  ['250.6', 251],
  ['150.6', 200],
  ['1000', 420],
])('the stored width %j opens the panel at %i', (stored, width) => {
  if (stored !== null) localStorage.setItem(WIDTH_KEY, stored);
  expect(readStoredWidth()).toBe(width);
});

test('folding one section keeps the others, and starts over where nothing can be read', () => {
  localStorage.setItem('plove-panel-sections', 'folded');
  expect(readCollapsed()).toEqual({});
  writeCollapsed('agents', true);
  writeCollapsed('dms', false);
  expect(readCollapsed()).toEqual({ agents: true, dms: false });
});

test('only "1" folds the panel to its rail', () => {
  localStorage.setItem('plove-agent-sidebar-collapsed', 'true');
  expect(readStoredCollapsed()).toBe(false);
});

test("an agent's name is trimmed before it is cut", () => {
  expect(normalizeAgentLabel(`   ${'a'.repeat(100)} `)).toBe('a'.repeat(80));
});
