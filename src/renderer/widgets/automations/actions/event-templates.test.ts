/*
 * Pins how an event sample becomes placeholder paths and a preview. Payloads and schemas go
 * through `templatePathsFor`, schemas also through `templatePreviewFor`, and the last test bounds
 * the work both do on definitions that refer to themselves.
 */
import { expect, test } from 'vitest';
import { templatePathsFor, templatePreviewFor } from './event-templates';

/**
 * Must equal the number of common names put ahead of a schema's own paths, since the schema test
 * slices them off by this count.
 */
const ALIASES = 10;
const pairs = (sample: unknown) => templatePathsFor(sample).map(({ path, value }) => [path, value]);

test('a payload offers its leaves, and of a list the first element', () => {
  expect(pairs({ issue: { title: 'Crash', labels: ['ui', 'p1'], links: [] }, count: 3, note: null })).toEqual([
    ['issue.title', 'Crash'],
    ['issue.labels.0', 'ui'],
    ['count', '3'],
    ['note', ''],
  ]);
});

test('a schema offers the common names, then its own, and is previewed by its examples', () => {
  const schema = {
    properties: {
      title: { type: 'string', description: 'Issue title' },
      author: { $ref: '#/$defs/user' },
      reviewers: { type: 'array', items: { $ref: '#/$defs/user' } },
      other: { $ref: '#/definitions/user' },
    },
    $defs: { user: { properties: { login: { example: 'octo' } } } },
  };
  expect(pairs(schema).slice(ALIASES)).toEqual([
    ['title', 'Issue title'],
    ['author.login', 'octo'],
    ['reviewers.0.login', 'octo'],
    ['other', ''],
  ]);
  const user = { login: 'octo' };
  expect(templatePreviewFor(schema)).toEqual({ title: 'string', author: user, reviewers: [user], other: null });
});

test('both walks give up on definitions that refer to each other', () => {
  let visits = 0;
  // Ten properties that each lead back to the same definition give ten times as many nodes at
  // every level, far more than a depth limit alone would hold back.
  const properties = Object.fromEntries([...'abcdefghij'].map((name) => [name, { $ref: '#/$defs/node' }]));
  const $defs = {
    // The getter counts lookups of the definition, so the test measures the work done and not the
    // size of the result.
    get node() {
      visits += 1;
      return { properties };
    },
  };
  for (const walk of [templatePathsFor, templatePreviewFor]) {
    visits = 0;
    walk({ properties, $defs });
    expect(visits).toBeLessThanOrEqual(5000);
  }
});
