/*
 * Checks the guide and the spec reader against each other: what the guide prints as an example has
 * to pass readVisualSpec unchanged, and wrong specs have to be refused with a message that names
 * the place and the limit. The small builders make elements under the key "a", which the specs
 * here use as their root.
 */
import { expect, test } from 'vitest';
import { generativeUiCatalog } from '../../common/generative-ui-catalog';
import { EXAMPLE_SPEC, visualGuide } from './visual-guide';
import { readVisualSpec } from './visual-spec';

const of = (type: string, props: object = {}, children?: string[]) => ({ type, props, children });
const chart = (change: object) => ({ a: of('Chart', { ...generativeUiCatalog.Chart.example, ...change }) });
/**
 * Key 0 is falsy and becomes "a", so the root exists and a refusal comes from the size or content
 * under test, not from a missing root.
 */
const many = (count: number, element: object) =>
  Object.fromEntries(Array.from({ length: count }, (_, n) => [n || 'a', element]));

test('the guide has all 14 types in one answer, and each of its examples passes the check', () => {
  const guide = visualGuide();
  expect(Buffer.byteLength(guide)).toBeLessThan(8000);
  const examples = [...guide.matchAll(/^## (\w+).*\n.+\nprops: .+\nexample: (.+)$/gm)];
  expect(examples).toHaveLength(14);
  for (const [, type, props] of examples) {
    const spec = { root: 'a', elements: { a: of(type!, JSON.parse(props!)) } };
    expect(readVisualSpec(spec)).toEqual(spec);
  }
  expect(readVisualSpec(EXAMPLE_SPEC)).toEqual(EXAMPLE_SPEC);
  expect(guide).toContain('{columns?: integer(1..6) = 2, gap?: sm|md|lg|xl = md}');
  expect(guide).toContain('labels: [text(1..40)](1..24)');
});

// A dot doesn't match a line break, so a pattern with \n proves that two problems are reported in
// one go. The last row has 100 faulty elements, of which 20 are listed and 80 counted.
// "constructor" stands for names that every plain object inherits: neither as a type nor as a
// child may it be found.
test.each<[object, RegExp]>([
  [{}, /Spec has no elements/],
  [{ b: of('Card') }, /root: There is no element "a"/],
  [{ a: of('constructor') }, /"a", type: .*"Card"\|"Stack"/],
  [{ a: { type: 'Card' } }, /"a", props: /],
  [{ a: { ...of('Card'), visible: true } }, /"a", visible: Not supported/],
  [{ a: of('Grid', { columns: 2.5 }) }, /"a" \(Grid\), props.columns: .*int/],
  [{ a: of('Badge', { text: 'x'.repeat(61) }) }, /"a" \(Badge\), props.text: .*60/],
  [chart({ labels: Array(25).fill('x'), height: 500 }), /props.labels: .*24.*\n.*props.height: .*420/],
  [chart({ series: [{ name: 's', values: [1], color: '#abc' }] }), /props.series\[0\].color: .*six hexadecimal/],
  [{ a: of('Separator', {}, ['b']), b: of('Separator') }, /"a" \(Separator\), children: /],
  [{ a: of('Card', {}, ['a']) }, /"a" has a place already/],
  [{ a: of('Card', {}, ['b', 'b', 'constructor']), b: of('Stack') }, /"b" has a place.*\n.*no element "constructor"/],
  [{ a: of('Card'), b: of('Stack') }, /"b": Not below the root/],
  [many(201, of('Stack')), /201 elements, and may have 200/],
  [many(150, of('Text', { text: 'x'.repeat(600) })), /more than 64 KB/],
  [many(100, of('Text')), /and 80 more$/],
])('wrong spec %# is refused with its reason', (elements, reason) => {
  expect(() => readVisualSpec({ root: 'a', elements })).toThrow(reason);
});
