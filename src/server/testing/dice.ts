/** The same seed throws the same, as long as a test makes one move at a time. */
export function diceOf(seed: number) {
  let state = seed * 7919;
  const below = (count: number) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * count);
  };
  return {
    below,
    chance: (percent: number) => below(100) < percent,
    pick: <T>(all: readonly T[]) => all[below(all.length)]!,
  };
}
export type Dice = ReturnType<typeof diceOf>;
