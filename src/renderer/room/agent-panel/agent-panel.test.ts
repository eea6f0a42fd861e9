// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest';
import { baseName, parentDirs } from '../../lib/paths';
import { languageLabel } from './language-label';
import { readSection, requestAgentPanelSection, SECTION_EVENT, SECTION_KEY } from './panel-section';
import { extractSignInPrompt, SIGN_IN_HOSTS, stripAnsi, URL_CHARS } from './sign-in';
import { machineTabs, nextTab, sandboxTabs } from './terminal-tabs';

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
  const received = vi.fn();
  const listener = (event: Event) => received((event as CustomEvent).detail, readSection());
  window.addEventListener(SECTION_EVENT, listener);
  requestAgentPanelSection('terminal');
  window.removeEventListener(SECTION_EVENT, listener);
  expect(received).toHaveBeenCalledWith('terminal', 'terminal');
  localStorage.setItem(SECTION_KEY, 'settings');
  expect(readSection()).toBe('git');
});

test('names paths and languages', () => {
  expect([parentDirs('a/b/c'), parentDirs('a')]).toEqual([['a', 'a/b'], []]);
  expect([baseName('a/b.ts'), baseName('a/')]).toEqual(['b.ts', 'a/']);
  expect(['bash', 'go', '', 'constructor'].map(languageLabel)).toEqual(['Shell', 'Go', '', 'Constructor']);
});

test.each([
  [
    '(see \x1b[4mhttps://claude.ai/oauth?a=1\r\n  &b=2\r\n&c=3).\r\n\r\nnext',
    'https://claude.ai/oauth?a=1&b=2&c=3',
    null,
  ],
  [
    'https://claude.ai/one\nhttps://auth.openai.com/two\nCodes: AAAA-1111, BBBB-22222',
    'https://auth.openai.com/two',
    'BBBB-22222',
  ],
  ['https://claude.ai.example.com/login or', null, null],
  ['https://claude.ai\n@example.com/login', null, null],
  ['http://claude.ai/login AAAAA-1111', null, null],
])('the output %j offers %j and the code %j', (output, url, deviceCode) =>
  expect(extractSignInPrompt(output)).toEqual({ url, deviceCode }),
);

test('stored terminal tabs are read with care, and a new one takes a free number', () => {
  const tabs = (...ids: string[]) => ids.map((id) => ({ id, label: 'x'.repeat(100) }));
  const first = [{ id: 't1', label: 'Terminal 1' }];
  expect([sandboxTabs({}), machineTabs([null, ...tabs('t0', 't01', 't10000', 'x1')])]).toEqual([first, first]);
  expect(sandboxTabs([...tabs('b', 'a.b', 'c'.repeat(41), 'a'), { id: 'd', label: 4 }])).toEqual(tabs('b', 'a'));
  const many = machineTabs(tabs('t2', ...Array.from({ length: 10 }, (_, n) => `t${n + 1}`)));
  expect([many.map(({ id }) => id).join(), many[0]!.label.length]).toEqual(['t2,t1,t3,t4,t5,t6,t7,t8', 80]);
  expect(nextTab(tabs('t1', 't3'))).toEqual({ id: 't4', label: 'Terminal 4' });
});
