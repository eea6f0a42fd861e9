import { expect, test } from 'vitest';
import { readNamedServer } from './setup.mjs';

const TEAM = 'https://nuvra.example.com';
test.each([
  ['node scripts/start.mjs --server-url=…', [`--server-url=${TEAM}`], undefined, [`--server-url=${TEAM}`]],
  [
    'node scripts/start.mjs --server-url …',
    ['--browser=/b', '--server-url', TEAM, '--web-url='],
    undefined,
    ['--browser=/b', `--server-url=${TEAM}`, '--web-url='],
  ],
  ['npm start --server-url=…', [], TEAM, [`--server-url=${TEAM}`]],
  ['npm start --server-url …', [TEAM], 'true', [`--server-url=${TEAM}`]],
  ['a link in pieces', ['nuvra://x', '--server-url', TEAM], undefined, ['nuvra://x', '--server-url', TEAM]],
])('%s', (_, given, keptByNpm, read) => {
  const args = ['node', 'start.mjs', ...given];
  const env = { npm_config_server_url: keptByNpm };
  readNamedServer(args, env);
  expect([args.slice(2), env]).toEqual([read, {}]);
});
