import { expect, test } from 'vitest';
import { matchSlashCommands, slashCommandsFor, slashQuery } from './slash-commands';

const OWN = ['clear', 'issue', 'status', 'ask', 'remember', 'integrate'];
const names = (commands: { name: string }[]) => commands.map(({ name }) => name);
const catalog = (commands: string[], more: { terminalOnly?: string[]; skills?: string[] } = {}) => ({
  commands,
  terminalOnly: [],
  skills: [],
  ...more,
});

test('an agent offers the commands that do something in its chat', () => {
  const reported = catalog(
    ['/compact', 'cost', 'model', 'my-plugin:do', 'review-pr', '_x', 'clear', 'issue', 'vim-only', 'deploy'],
    { terminalOnly: ['vim-only'], skills: ['review-pr'] },
  );
  expect(names(slashCommandsFor('codex', reported))).toEqual(OWN);
  expect(names(slashCommandsFor('claude-code'))).toEqual([...OWN, 'context', 'compact']);
  const offered = slashCommandsFor('claude-code', reported);
  expect(names(offered)).toEqual([...OWN, 'compact', 'cost', 'context', 'deploy', 'my-plugin:do', 'review-pr']);
  expect(offered.slice(-3).map(({ description }) => description)).toEqual([
    'Custom command',
    'Plugin command',
    'Skill',
  ]);
});

test('a query finds commands that begin with it first', () => {
  const commands = slashCommandsFor('claude-code', catalog(['security-review', 'recap', 'review']));
  expect(names(matchSlashCommands(commands, 'RE'))).toEqual(['remember', 'recap', 'review', 'security-review']);
  expect(['/', '/Re', '/my-plugin:do', '/ask why', 'a /re', '/re\n'].map(slashQuery)).toEqual([
    '',
    're',
    'my-plugin:do',
    null,
    null,
    null,
  ]);
});
