import { expect, test } from 'vitest';
import { settingsHref } from '../navigation/settings-href';
import { orgWebsite, truncateLabel, workspaceCode, workspaceInitial } from './workspace-labels';

test('a long e-mail address keeps its domain where there is room', () => {
  expect(truncateLabel('firstname.lastname1@domain.com', 22)).toBe('firstname.…@domain.com');
  expect(truncateLabel('someperson@long-company-ab.com', 22)).toBe('someperson@long-compa…');
  expect(truncateLabel('a'.repeat(22), 22)).toBe('a'.repeat(22));
  expect(truncateLabel(`  ${'a'.repeat(30)}  `)).toBe(`${'a'.repeat(23)}…`);
});

test('tiles and codes take their letters from the name', () => {
  expect([
    workspaceInitial('personal', 'Personal'),
    workspaceInitial('personal', 'ada@example.com'),
    workspaceInitial('org_1', 'billing'),
    workspaceInitial('org_1', ''),
  ]).toEqual(['P', 'A', 'B', 'T']);
  expect(['  ', 'Acme payments team', 'platform'].map(workspaceCode)).toEqual(['WS', 'AP', 'PLA']);
});

test.each<[string[], string | undefined]>([
  [['  ', 'HTTPS://WWW.Example.com/about'], 'example.com'],
  [['@example.org'], 'example.org'],
  [['localhost'], undefined],
  [['a b.com'], undefined],
  [['person@example.com'], undefined],
  [[], undefined],
])('the website of %j', (allowedDomains, label) => {
  expect(orgWebsite({ allowedDomains })).toEqual(label ? { label, href: `https://${label}` } : null);
});

test('settings links name the team', () => {
  expect(settingsHref('personal', 'keys')).toBe('/settings?tab=keys');
  expect(settingsHref('org/1', 'members')).toBe('/settings?org=org%2F1&tab=members');
});
