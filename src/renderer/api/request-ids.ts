import { fingerprint } from '../../common/fingerprint';
import { readStoredRecord, removeStored, writeStored } from '../lib/page-storage';

const PLACE = 'nuvra:unanswered';
/** As long as the server knows them. */
const KEPT_MS = 60 * 60_000;

type Unanswered = Record<string, { id: string; at: number }>;

const recent = (): Unanswered =>
  Object.fromEntries(
    Object.entries((readStoredRecord(PLACE) ?? {}) as Unanswered).filter(([, { at }]) => at > Date.now() - KEPT_MS),
  );

function store(unanswered: Unanswered): void {
  if (Object.keys(unanswered).length > 0) writeStored(PLACE, JSON.stringify(unanswered));
  else removeStored(PLACE);
}

/**
 * Names what is to be made, so that the server knows it again: its writer may lose the line, or the window, before the
 * answer, and then asks for the same once more. Call `onMade` when the whole answer is there; after a refusal the server
 * takes the same name for another try.
 */
export function requestIdFor(asked: unknown): { id: string; onMade: () => void } {
  const print = fingerprint(asked);
  const unanswered = recent();
  const asking = unanswered[print] ?? { id: crypto.randomUUID(), at: Date.now() };
  store({ ...unanswered, [print]: asking });
  return {
    id: asking.id,
    onMade() {
      const { [print]: _, ...others } = recent();
      store(others);
    },
  };
}
