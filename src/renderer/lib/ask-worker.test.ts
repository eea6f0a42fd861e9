import { expect, test, vi } from 'vitest';
import { workerQuestions } from './ask-worker';

test('a question that takes too long fails alone, and a worker ends where nothing more is asked', async () => {
  vi.useFakeTimers();
  const workers: { terminate: () => void }[] = [];
  const ask = workerQuestions<string, string>(() => {
    const worker = {
      onmessage: (_: { data: unknown }) => {},
      postMessage: (question: string) =>
        question === 'endless' || setTimeout(() => worker.onmessage({ data: { answer: `${question}!` } }), 10),
      terminate: vi.fn(),
    };
    workers.push(worker);
    return worker as unknown as Worker;
  }, 1000);

  const answers = Promise.allSettled(['one', 'endless', 'two', 'three'].map(ask));
  await vi.advanceTimersByTimeAsync(2000);
  expect((await answers).map((answer) => (answer.status === 'fulfilled' ? answer.value : 'failed'))).toEqual([
    'one!',
    'failed',
    'two!',
    'three!',
  ]);
  expect(workers).toHaveLength(2);
  expect(workers[0]!.terminate).toHaveBeenCalled();

  expect(workers[1]!.terminate).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(workers[1]!.terminate).toHaveBeenCalled();
  const later = ask('later');
  await vi.advanceTimersByTimeAsync(10);
  expect(await later).toBe('later!');
  expect(workers).toHaveLength(3);
  vi.useRealTimers();
});
