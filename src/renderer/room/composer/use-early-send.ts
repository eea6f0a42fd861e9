import { useEffect, useEffectEvent } from 'react';
import { createKeptState } from '../../lib/kept-state';
import { writeStored } from '../../lib/page-storage';
import { useStore } from '../../lib/store';
import { adoptDraft, type Draft, getDraft, writtenIn } from '../context/drafts';
import { refusalAt } from '../context/refusals';

/** After that its writer has gone on to something else, and would wonder about a text that leaves by itself. */
const LASTS_MS = 60_000;
/** Names the draft for which Enter was pressed last: page storage tells the other windows. */
const PRESSED_KEY = 'nuvra:early-send';

interface Press {
  /** What it was meant for. */
  written: string;
  at: number;
}

/** By draft. */
const pressAt = createKeptState<Press | null>(null);

const asWritten = (draft: Draft) => JSON.stringify(writtenIn(draft));

/** Moves what was written before the agents were known to one of them. It is sent by itself only if nobody else is there. */
export function adoptWithPress(from: string, to: string, isOnlyAgent: boolean): void {
  const press = pressAt(from).get();
  adoptDraft(from, to);
  pressAt(from).set(null);
  if (press?.written !== asWritten(getDraft(to))) return;
  if (isOnlyAgent) pressAt(to).set(press);
  else
    refusalAt(to).set({ text: 'Several agents are here. Press Enter again if this one is meant.', holds: () => true });
}

/**
 * Whoever presses Enter before there is a connection needn't press it again: `send` is called once `isReady`. Not so when
 * anything of the text was changed after the press, or Enter was pressed for it in another window as well.
 */
export function useEarlySend(key: string, draft: Draft, isReady: boolean, send: () => void) {
  const store = pressAt(key);
  const press = useStore(store, (held) => held);
  const isMeant = press?.written === asWritten(draft);
  const go = useEffectEvent(() => {
    const isStill =
      press !== null &&
      store.get() === press &&
      press.written === asWritten(getDraft(key)) &&
      // No timer runs while the person looks elsewhere, or the computer sleeps.
      Date.now() < press.at + LASTS_MS;
    store.set(null);
    if (isStill) send();
  });
  useEffect(() => {
    if (!press) return;
    if (!isMeant) return store.set(null);
    if (isReady) return go();
    const timer = setTimeout(() => store.set(null), press.at + LASTS_MS - Date.now());
    return () => clearTimeout(timer);
  }, [store, press, isMeant, isReady]);
  useEffect(() => {
    const onStorage = (event: StorageEvent) => {
      if (event.key === PRESSED_KEY && event.newValue?.startsWith(`${key} `)) store.set(null);
    };
    window.addEventListener('storage', onStorage);
    return () => window.removeEventListener('storage', onStorage);
  }, [key, store]);

  return {
    isPressed: press !== null && isMeant,
    press(): void {
      const at = Date.now();
      store.set({ written: asWritten(getDraft(key)), at });
      writeStored(PRESSED_KEY, `${key} ${at}`);
    },
  };
}
