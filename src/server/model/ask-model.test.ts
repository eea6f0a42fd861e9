import { afterAll, describe, expect, test } from 'vitest';
import { startStubModel } from '../../../test/stub-model.mjs';
import type { ServerContext } from '../core/app';
import { MODEL_KEY, modelsAt } from '../testing/model';
import { askModel, modelPatience } from './ask-model';

const LONG = 'Payouts are retried three times, 三回まで. '.repeat(3);
const question = { system: 'Be brief. token=abc123', messages: [{ role: 'user' as const, content: 'password=abc' }] };

describe.each(['anthropic', 'openai'] as const)('%s', async (provider) => {
  // Each its own: a request that was given up may reach the stand-in late, among those of the next test.
  const model = await startStubModel();
  afterAll(() => model.stop());
  const context = () => ({ config: modelsAt(model.url, provider) }) as ServerContext;

  test('streams the words without the thoughts, counts, and sends no secret', async () => {
    model.play(undefined, { think: 'Hm.', say: LONG, usage: { input: 70, output: 9 } });
    const pieces: string[] = [];
    const answer = await askModel(context(), { ...question, onText: (piece) => pieces.push(piece) });
    expect(answer).toMatchObject({ text: LONG, provider, inputTokens: 70, outputTokens: 9 });
    expect(pieces.length).toBeGreaterThan(1);
    expect(pieces.join('')).toBe(LONG);
    expect(model.sideRequests).toMatchObject([
      { key: MODEL_KEY, system: 'Be brief. token=[redacted]', prompt: 'password=[redacted]' },
    ]);
  });

  test.each([401, 429, 500])('a %i is a sentence without the key, and not our own status', async (fail) => {
    model.play(undefined, { fail, message: `Incorrect key ${MODEL_KEY}` });
    await expect(askModel(context(), question)).rejects.toMatchObject({
      status: 502,
      message: expect.not.stringContaining(MODEL_KEY),
    });
  });

  test('stops when it is aborted, and gives up on silence', async () => {
    model.play(undefined, LONG);
    const stop = new AbortController();
    const stopped = askModel(context(), { ...question, signal: stop.signal, onText: () => stop.abort() });
    await expect(stopped).rejects.toMatchObject({ name: 'AbortError' });

    model.play(undefined, () => new Promise(() => {}));
    const ctx = context();
    modelPatience(ctx).silentMs = 20;
    await expect(askModel(ctx, question)).rejects.toThrow('didn’t answer in time');
  });
});
