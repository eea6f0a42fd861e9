const VOCABULARY = 30_000;

let seed = 1;
function random(): number {
  seed = (seed * 48_271) % 2_147_483_647;
  return seed / 2_147_483_647;
}

/** Made-up words, a few of them common and most of them rare, as in a language. */
export const wordAt = (rank: number) => `w${rank.toString(36)}x`;
export const words = (count: number) =>
  Array.from({ length: count }, () => wordAt(Math.floor(20 * (VOCABULARY / 20) ** random())));
