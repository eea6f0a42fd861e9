import { expect, test } from 'vitest';
import { artifactExtension, guessHighlightLanguage, highlightLanguageFor, isCodeLanguage } from './highlight-language';

test.each([
  ['src/app.tsx', 'typescript'],
  ['a.b/Dockerfile', 'dockerfile'],
  ['web.dockerfile', 'dockerfile'],
  ['Makefile', 'makefile'],
  ['.env', 'bash'],
  ['.env.local', 'bash'],
  ['C:\\code\\main.RS', 'rust'],
  ['app.vue', 'xml'],
  ['pyproject.toml', 'ini'],
  ['README', 'plaintext'],
  ['notes.', 'plaintext'],
  ['main.zig', 'zig'],
])('%s is %s', (path, language) => {
  expect(highlightLanguageFor(path)).toBe(language);
});

test('names that begin or end with their only dot have no extension', () => {
  expect(['.gitignore', 'a.', 'a.tar.GZ', 'a.b/c'].map(artifactExtension)).toEqual(['', '', 'gz', '']);
});

test.each([
  ['npm install left-pad', 'bash'],
  ['Npm install left-pad', undefined],
  ['nodes and edges', undefined],
  ['$ ls', 'bash'],
  [' [1, 2]\n', 'json'],
  ['{', undefined],
  ['On branch main\nnothing to commit', 'bash'],
  ['1a2b3c4 Fix it', 'bash'],
  ['x\n@@ -1 +1 @@', 'diff'],
  ['A sentence.', undefined],
])('%j looks like %s', (text, language) => {
  expect(guessHighlightLanguage(text)).toBe(language);
  expect(guessHighlightLanguage(text, 'ruby')).toBe('ruby');
});

test('the tags of code blocks that name a language', () => {
  expect(['py', 'python', 'ts', 'text', 'dockerfile', 'diagram', 'flow', ''].map(isCodeLanguage)).toEqual([
    true,
    true,
    true,
    true,
    true,
    false,
    false,
    false,
  ]);
});
