import { fingerprint } from '../../common/fingerprint';
import { readStoredRecord, removeStored, writeStored } from '../lib/page-storage';

const PLACE = 'nuvra:unanswered';
/** As long as the server knows them. */
const KEPT_MS = 60 * 60_000;

type Unanswered = Record<string, { id: string; at: number; path?: string }>;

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
export function requestIdFor(path: string, body: unknown): { id: string; onMade: () => void } {
  const print = fingerprint([path, body]);
  const unanswered = recent();
  const asking = unanswered[print] ?? { id: crypto.randomUUID(), at: Date.now(), path };
  store({ ...unanswered, [print]: asking });
  return {
    id: asking.id,
    onMade() {
      const { [print]: _, ...others } = recent();
      store(others);
    },
  };
}

/** What was asked for there and not answered isn't tried again: the same words are meant anew from now on. */
export const giveUpRequests = (path: string): void =>
  store(Object.fromEntries(Object.entries(recent()).filter(([, asked]) => asked.path !== path)));
