import { expect, test } from 'vitest';
import { textPage } from './text-page';

test.each(['a', 'ä', '語', 'a😀'])('pages of %s hold 8,000 bytes at most and add up to the text', (unit) => {
  const text = unit.repeat(9000);
  const pages: string[] = [];
  for (let offset: number | undefined = 0; offset !== undefined; ) {
    const [page, next]: string[] = textPage(text, offset).split(
      /\n\n\[More follows\. Call again with offset (\d+)\.\]$/,
    );
    pages.push(page!);
    offset = next ? Number(next) : undefined;
  }
  expect(pages.length).toBeGreaterThan(1);
  for (const page of pages) expect(Buffer.byteLength(page)).toBeLessThanOrEqual(8000);
  expect(pages.map((page) => Buffer.from(page).toString()).join('')).toBe(text);
  expect(() => textPage(text, text.length + 1)).toThrow('ends at');
});
