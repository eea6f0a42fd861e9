/** The last work at each place that has some under way. */
const turns = new Map<string, Promise<unknown>>();

/** Starts the work once all that began before it at the same place has ended. */
export async function inTurn<T>(place: string, work: () => Promise<T>): Promise<T> {
  const turn = turns.get(place)?.then(work, work) ?? work();
  turns.set(place, turn);
  try {
    return await turn;
  } finally {
    if (turns.get(place) === turn) turns.delete(place);
  }
}
