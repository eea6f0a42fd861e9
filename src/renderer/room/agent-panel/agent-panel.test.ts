// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest';
import { baseName, parentDirs } from './file-tree';
import { languageLabel } from './language-label';
import { readSection, requestAgentPanelSection, SECTION_EVENT, SECTION_KEY } from './panel-section';
import { SIGN_IN_HOSTS, stripAnsi, URL_CHARS } from './sign-in';

beforeEach(() => localStorage.clear());

test.each([
  ['\x1b[1;32mgreen\x1b[0m', 'green'],
  ['\x1b]0;title\x07after', 'after'],
  ['\x1b]8;;https://a\x1b\\link\x1b]8;;\x1b\\', 'link'],
  ['\x1bMup', 'up'],
  // A title that never ends loses only its beginning.
  ['\x1b]0;title', '0;title'],
])('of the output %j stays %j', (output, text) => expect(stripAnsi(output)).toBe(text));

test('only the makers of the tools sign people in', () => {
  const hosts = ['claude.ai', 'Auth.OpenAI.com', 'claude.ai.example.com', 'notclaude.ai', 'a.b-c.anthropic.com'];
  expect(hosts.filter((host) => SIGN_IN_HOSTS.test(host))).toEqual([
    'claude.ai',
    'Auth.OpenAI.com',
    'a.b-c.anthropic.com',
  ]);
  expect(['&scope=a%20b', 'two words', ''].map((line) => URL_CHARS.test(line))).toEqual([true, false, false]);
});

test('a request turns open panels and those that open later; what is no tab opens Git', () => {
  const heard = vi.fn();
  const hear = (event: Event) => heard((event as CustomEvent).detail, readSection());
  window.addEventListener(SECTION_EVENT, hear);
  requestAgentPanelSection('terminal');
  window.removeEventListener(SECTION_EVENT, hear);
  expect(heard).toHaveBeenCalledWith('terminal', 'terminal');
  localStorage.setItem(SECTION_KEY, 'settings');
  expect(readSection()).toBe('git');
});

test('names paths and languages', () => {
  expect([parentDirs('a/b/c'), parentDirs('a')]).toEqual([['a', 'a/b'], []]);
  expect([baseName('a/b.ts'), baseName('a/')]).toEqual(['b.ts', 'a/']);
  expect(['bash', 'go', '', 'constructor'].map(languageLabel)).toEqual(['Shell', 'Go', '', 'Constructor']);
});
