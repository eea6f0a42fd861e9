export const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;

export async function medianMs(work: () => unknown, rounds = 15): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < rounds; round++) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return median(times);
}

export const figure = (name: string, ms: number, limit: number) => ({
  name,
  value: `${ms.toFixed(1)} ms`,
  limit: `${limit} ms`,
  ok: ms <= limit,
});
