import { expect, test } from 'vitest';
import { isDangerous, readCall } from './danger';

const judge = (input: unknown, branch: string | null = 'feature') => isDangerous(readCall(input), branch);

test.each([
  'rm -rf build',
  'cd app && rm notes.txt',
  'find . -name "*.log" -delete',
  'git clean -fdx',
  'git -C app reset --hard HEAD~3',
  'git checkout -- .',
  'psql -c "DROP TABLE users"',
  'sqlite3 a.db "delete from users"',
  'kubectl delete pod web',
  'npx prisma migrate deploy',
  'python manage.py migrate',
  'rails db:migrate',
  'git push origin main',
  'git push origin HEAD:refs/heads/master',
  'git push --force origin feature',
  'git push origin :feature',
  'gh pr merge 12 --squash',
  'gh secret set TOKEN',
  'echo KEY=1 >> .env',
  'sed -i s/a/b/ .github/workflows/test.yml',
  'npm publish',
  '/bin/bash -lc "rm a"',
  "bash -c 'git push origin main'",
  'git checkout main && git merge feature && git push',
  'git switch - ; git push origin HEAD',
])('waits: %s', (command) => {
  expect(judge({ command })).toBe(true);
});

test.each([
  'ls -a',
  'npm test',
  'git status',
  'git commit -am "Remove the old form"',
  'git push -u origin feature',
  'git push',
  'git checkout -b other && git push -u origin HEAD',
  'grep -rn "confirm" src',
  'cat .env.example',
  'node scripts/build.js',
  'mkdir -p warm',
])('goes on: %s', (command) => {
  expect(judge({ command })).toBe(false);
});

test('a push without a branch goes where the agent is', () => {
  expect([judge({ command: 'git push' }, 'main'), judge({ command: 'git push' }, null)]).toEqual([true, true]);
});

test.each<[string, unknown, boolean]>([
  ['an ordinary file', { file_path: '/work/src/app.ts', content: 'rm -rf' }, false],
  ['a CI file', { filePath: 'a/.github/workflows/ci.yml' }, true],
  ['secrets', { path: 'config/.env.production' }, true],
  ['an example of them', { path: '.env.example' }, false],
  ['a migration', { file_path: 'db/migrations/001.sql' }, true],
  ['a patch that deletes', { input: '*** Begin Patch\n*** Delete File: a.ts\n*** End Patch' }, true],
  ['a patch that changes', { command: "apply_patch <<'EOF'\n*** Update File: src/a.ts\n@@\n-a\n+b\nEOF" }, false],
  ['a command as a list', { command: ['bash', '-lc', 'rm a'] }, true],
  ['nothing at all', null, false],
])('an edit of %s', (_what, input, expected) => {
  expect(judge(input)).toBe(expected);
});
