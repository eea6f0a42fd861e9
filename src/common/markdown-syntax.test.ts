import { micromark } from 'micromark';
import { gfmHtml } from 'micromark-extension-gfm';
import { expect, test } from 'vitest';
import { cpuTimeOf } from '../../test/cpu-time';
import { MARKDOWN_SYNTAX } from './markdown-syntax.mjs';

test('thousands of addresses in a text without a blank hold nobody up', () => {
  const text = '我们讨论了部署流程，见https://acme.example/docs/setup，请大家先看文档再提出意见。'.repeat(3000);
  let html = '';
  const took = cpuTimeOf(() => {
    html = micromark(text, { extensions: MARKDOWN_SYNTAX, htmlExtensions: [gfmHtml()] });
  });
  expect(html.match(/>https:\/\/acme\.example\/docs\/setup<\/a>，/g)).toHaveLength(3000);
  expect(took).toBeLessThan(5000);
});
