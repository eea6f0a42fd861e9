// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { installDesktop } from '../testing/desktop';

installDesktop();
const {
  abortDictation,
  composeDictation,
  dictationBusy,
  downsampleToPcm16k,
  pcm16ToBase64,
  spokenSoFar,
  startDictation,
} = await import('./dictation');
const { setTokenGetter } = await import('./token');

test('samples leave as 16 kHz, clipped and little-endian', () => {
  expect([...downsampleToPcm16k(Float32Array.of(1.5, -1.5, 0.5), 16_000)]).toEqual([32767, -32768, 16384]);
  expect([...downsampleToPcm16k(Float32Array.of(0, 0.5, 1, 0), 32_000)]).toEqual([0, 32767]);
  expect(downsampleToPcm16k(new Float32Array(4096), 48_000)).toHaveLength(1365);
  expect(downsampleToPcm16k(Float32Array.of(1), 0)).toHaveLength(0);
  expect(pcm16ToBase64(Int16Array.of(1, -2))).toBe(btoa('\x01\x00\xfe\xff'));
});

test('spoken words follow each other and the text before them', () => {
  expect(spokenSoFar(['one', 'two'], 'thr')).toBe('one two thr');
  expect([composeDictation('', 'a'), composeDictation('x', 'a'), composeDictation('x\n', 'a')]).toEqual([
    'a',
    'x a',
    'x\na',
  ]);
});

test('a start that is called off lets the microphone go and says nothing', async () => {
  setTokenGetter(async () => 'token');
  const stop = vi.fn();
  let allow = (_: unknown) => {};
  const asked = vi.fn(
    () =>
      new Promise((resolve) => {
        allow = resolve;
      }),
  );
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: asked } });
  const handlers = { onSpoken: vi.fn(), onError: vi.fn(), onEnded: vi.fn() };
  const started = startDictation(handlers);
  expect(await startDictation(handlers)).toBe(false);
  await vi.waitUntil(() => asked.mock.calls.length > 0);
  abortDictation();
  allow({ getTracks: () => [{ stop }] });
  expect(await started).toBe(false);
  expect(stop).toHaveBeenCalledOnce();
  expect(dictationBusy()).toBe(false);
  for (const handler of Object.values(handlers)) expect(handler).not.toHaveBeenCalled();

  asked.mockRejectedValueOnce(new DOMException('no', 'NotAllowedError'));
  expect(await startDictation(handlers)).toBe(false);
  expect(handlers.onError).toHaveBeenCalledWith(expect.stringContaining('Microphone access is blocked'));
});
