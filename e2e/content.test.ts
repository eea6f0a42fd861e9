import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type BuiltPage, buildPage } from '../test/built-page';

let built: BuiltPage;
let page: Page;
/** Whatever a text did to the window, or asked of others. */
const heard: string[] = [];

beforeAll(async () => {
  built = await buildPage('test/pages/content');
  page = await built.open();
  page.on('dialog', async (dialog) => {
    heard.push(dialog.message());
    await dialog.dismiss();
  });
  page.on('request', (request) => /^https?:\/\/(?!nuvra\.localhost)/.test(request.url()) && heard.push(request.url()));
  page.on('popup', (popup) => heard.push(popup.url()));
  page.on('framenavigated', (frame) => frame === page.mainFrame() && heard.push(frame.url()));
});
afterAll(() => built?.close());

const showText = (text: string) => page.evaluate(`window.content.showText(${JSON.stringify(text)})`);
const showFile = (name: string, text: string) =>
  page.evaluate(`window.content.showFile(${JSON.stringify(name)}, ${JSON.stringify(text)})`);

const diagram = (...lines: string[]) => `\`\`\`mermaid\n${lines.join('\n')}\n\`\`\``;

test.each([
  ['tags', '<script>alert(1)</script><img src=x onerror=alert(1)><svg onload=alert(1)>'],
  ['links', '[press](javascript:alert(1)) [press](data:text/html,<script>alert(1)</script>) <javascript:alert(1)>'],
  [
    'a diagram with markup',
    diagram('graph LR', 'A["<img src=x onerror=alert(1)>"] --> B["<script>alert(1)</script>"]'),
  ],
  ['a diagram with a way out', diagram('graph LR', 'A[press] --> B', 'click A "https://a.example" _self')],
  [
    'a diagram with a script as a link',
    diagram('graph LR', 'A[press] --> B', 'click A "javascript:alert(1)"', 'click B call alert(1)'),
  ],
  [
    'a diagram that changes its own rules',
    diagram('%%{init: {"securityLevel": "loose"}}%%', 'graph LR', 'A["<img src=x onerror=alert(1)>"] --> B'),
  ],
  [
    'a diagram with a style sheet',
    diagram(
      '%%{init: {"themeCSS": "* { background: url(https://a.example/b.png) }"}}%%',
      '%%{init: {"fontFamily": "x; background: url(https://a.example/c.png)"}}%%',
      'graph LR',
      'A --> B',
    ),
  ],
])('%s in a text: no script runs, and the window stays where it is', async (_, text) => {
  await showText('');
  await page.locator('#root > *').waitFor({ state: 'detached' });
  await showText(text);
  if (text.includes('mermaid')) await page.waitForSelector('[data-mermaid] svg, .text-warning-text');
  for (const target of await page.getByText('press').all()) await target.click();
  await page.waitForTimeout(200);
  expect(heard).toEqual([]);
});

test('a diagram’s label holds no form, whatever the diagram says of itself', async () => {
  const label = "Sign in<form action='https://a.example'><input type='password'><button>Go</button></form>";
  await showText(diagram('%%{init: {"dompurifyConfig": {"FORBID_TAGS": []}}}%%', 'graph LR', `A["${label}"] --> B`));
  await page.locator('[data-mermaid] svg').getByText('Sign in').waitFor();
  expect(await page.locator('[data-mermaid] svg').locator('form, input, button').count()).toBe(0);
});

test('an HTML file is shown without its scripts and without our origin', async () => {
  await showFile(
    'page.html',
    `<p>Still here</p><script>document.querySelector('p').textContent = 'changed'</script>
    <a href="javascript:alert(1)">press</a><form action="/"><button>send</button></form>`,
  );
  const frame = page.frameLocator('iframe');
  await expect.poll(() => frame.locator('p').textContent()).toBe('Still here');
  await frame.getByText('press').click();
  await frame.getByText('send').click();
  await page.waitForTimeout(200);
  expect(heard).toEqual([]);
});

test('long code gets its colours, and a copy of it is the file', async () => {
  const lines = Array.from({ length: 450 }, (_, i) => (i % 10 === 9 ? '' : `const a${i} = '<b>'; // ${i}`));
  await showFile('long.ts', lines.join('\n'));
  await page.locator('.hljs-keyword').nth(404).waitFor({ state: 'attached' });
  const copy = await page.evaluate(`(() => {
    getSelection().selectAllChildren(document.getElementById('root'));
    return getSelection().toString();
  })()`);
  expect((copy as string).trimEnd()).toBe(lines.join('\n').trimEnd());
});

test('a workbook is read beside the page', async () => {
  await showFile('numbers.xlsx', 'name,count\nfirst,1');
  await page.getByRole('cell', { name: 'first' }).waitFor();
});
