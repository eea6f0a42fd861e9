import { describe, expect, it } from 'vitest';
import { cpuTimeOf } from '../../../../test/cpu-time';
import type { AgentBackendKind } from '../../../common/worker';
import { newContext, recordedLines, replay } from '../fixtures/replay';
import { getBackend } from './index';

/** Parsed, as a tool's output is: keys such as "__proto__" are then ordinary ones. */
const deep = (depth: number, key: string) => JSON.parse(`${`{"${key}":`.repeat(depth)}1${'}'.repeat(depth)}`);
const ODD_VALUES: unknown[] = [
  null,
  0,
  -1,
  true,
  '',
  'null',
  [],
  [null, [[]], 7],
  {},
  'x'.repeat(300_000),
  ' '.repeat(300_000),
  `\n${' '.repeat(300_000)}x`,
  JSON.parse('{"__proto__":{"type":"text"},"constructor":1,"toString":null,"valueOf":"x","hasOwnProperty":2}'),
  deep(20_000, 'message'),
  deep(20_000, 'content'),
];

/** The line with every value in it replaced in turn, down to those inside a message, a part or a tool call. */
function* spoiled(line: unknown, odd: unknown, depth = 0): Generator<unknown> {
  if (typeof line !== 'object' || line === null || depth > 5) return;
  for (const [key, value] of Object.entries(line)) {
    const withValue = (other: unknown) =>
      Array.isArray(line) ? line.with(Number(key), other) : { ...line, [key]: other };
    yield withValue(odd);
    for (const inner of spoiled(value, odd, depth + 1)) yield withValue(inner);
  }
}

/** One line of each kind is enough: the others differ in their texts only. */
function kindsOf(lines: unknown[]): unknown[] {
  const shape = (value: unknown): string =>
    typeof value === 'object' && value !== null
      ? JSON.stringify(Object.entries(value).map(([key, inner]) => [key, key === 'type' ? inner : shape(inner)]))
      : typeof value;
  return [...new Map(lines.map((line) => [shape(line), line])).values()];
}

describe('lines that no tool should print', () => {
  it.each<[AgentBackendKind, 'claude' | 'codex' | 'cursor' | 'opencode']>([
    ['claude-code', 'claude'],
    ['codex', 'codex'],
    ['opencode', 'opencode'],
    ['cursor', 'cursor'],
  ])('%s reads on', (kind, recorded) => {
    const lines = kindsOf(recordedLines(recorded));
    for (const odd of ODD_VALUES) {
      const backend = getBackend(kind);
      const context = newContext();
      const took = cpuTimeOf(() => {
        backend.parseLine(odd, context);
        for (const line of lines) {
          for (const bad of spoiled(line, odd)) {
            for (const event of backend.parseLine(bad, context)) {
              const texts = Object.entries(event).filter(([key]) =>
                /^(text|detail|name|callId|path|result|message|sessionId)$/.test(key),
              );
              expect(texts.filter(([, value]) => typeof value !== 'string')).toEqual([]);
            }
            backend.flush?.(context);
            context.assistantBuf.value = '';
            context.thinkingBuf.value = '';
          }
        }
      });
      expect(took).toBeLessThan(5000);
    }
    // The backend still reads a good run after all that, and nothing has leaked into other objects.
    expect(replay(getBackend(kind), recordedLines(recorded)).at(-1)).toMatchObject({ kind: 'done' });
    expect(({} as { type?: string }).type).toBeUndefined();
  });
});
