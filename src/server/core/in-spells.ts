/** At most so long at a time, and then a pause of twice as long, in which everybody else has the server. */
const SPELL_MS = 8;

/** Repeats a small step of work that nobody waits for, until it answers false. */
export async function inSpells(step: () => boolean | Promise<boolean>): Promise<void> {
  let began = performance.now();
  while (await step()) {
    const spent = performance.now() - began;
    if (spent < SPELL_MS) continue;
    await new Promise((resolve) => setTimeout(resolve, spent * 2));
    began = performance.now();
  }
}
