import { expect, it, vi } from 'vitest';
import { AGENT_FACE_DETAILS, AGENT_FACE_SENSORS, COLORS, FRAMES } from '../../../common/agent-face';
import { normalizeAgentFace, randomAgentFace } from './agent-face-config';
import { AGENT_FACE_PRESETS, faceForName, hashId } from './face-tables';
import { renderFace } from './render-face';

const presetOf = (name: string) =>
  AGENT_FACE_PRESETS.find(({ face }) => JSON.stringify(face) === JSON.stringify(faceForName(name)))?.name;

it.each([
  ['', 'Sage'],
  ['  ', 'Sage'],
  ['agent', 'Sage'],
  ['backend', 'Patch'],
  ['Bolt', 'Patch'],
  [' zed', 'Ember'],
])('gives the name "%s" the face %s', (name, preset) => {
  expect(presetOf(name)).toBe(preset);
});

it('hands out faces of their own', () => {
  faceForName('a').color = 'lime';
  expect(faceForName('a').color).toBe('violet');
});

it('makes any stored value a face that can be drawn', () => {
  const stored = { frame: 'hex', sen: 'bar', det: 'fin', color: 'silver' };
  expect(normalizeAgentFace({ ...stored, color: 'vorn', from: 'an older app' }, 'Zed')).toEqual({
    ...stored,
    color: 'ardix',
    from: 'an older app',
  });
  const broken = [
    null,
    undefined,
    'hex',
    [],
    { frame: 'hex' },
    { ...stored, frame: 'constructor' },
    { ...stored, det: 1 },
  ];
  for (const value of broken) expect(normalizeAgentFace(value, 'Zed')).toEqual(faceForName('Zed'));
});

it('can draw lots for every part, the first and the last too', () => {
  const random = vi.spyOn(Math, 'random');
  const faces = [0, 0.999999].map((value) => {
    random.mockReturnValue(value);
    return randomAgentFace();
  });
  random.mockRestore();
  expect(faces).toEqual([
    { frame: 'visor', sen: 'dual', det: 'none', color: 'ion' },
    { frame: 'octa', sen: 'chevron', det: 'array', color: 'graphite' },
  ]);
});

it('hashes long texts without ever leaving 32 bits', () => {
  expect([hashId('a'), hashId('ab')]).toEqual([97, 97 * 31 + 98]);
  const long = hashId('an id that is long enough to wrap around many times');
  expect(long).toBeGreaterThanOrEqual(0);
  expect(long).toBeLessThan(2 ** 32);
});

it('draws every face without a broken number, and every part in its own way', () => {
  const drawings = FRAMES.flatMap((frame) =>
    AGENT_FACE_SENSORS.flatMap((sen) =>
      AGENT_FACE_DETAILS.flatMap((det) =>
        COLORS.map((color) => renderFace({ frame, sen, det, color }, 40, 'abc', { background: true })),
      ),
    ),
  );
  expect(new Set(drawings).size).toBe(6 * 8 * 8 * 10);
  expect(drawings.some((svg) => /NaN|undefined|null/.test(svg))).toBe(false);
});

it('shows the same running lights for every kind of sensors, and starts where the id says', () => {
  const at = (sen: string, working: boolean) =>
    renderFace({ frame: 'hex', sen, det: 'antenna', color: 'mint' }, 40, 'abc', { working });
  expect(new Set(AGENT_FACE_SENSORS.map((sen) => at(sen, true))).size).toBe(1);
  expect(at('bar', false)).toContain('animation-delay:-2.98s');
});
