import { useLayoutEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { abortDictation, dictationBusy, micSupported, startDictation, stopDictation } from '../../../api/dictation';

export interface Dictation {
  supported: boolean;
  /** The microphone is live for this composer. */
  listening: boolean;
  error: string;
  /** What was said so far. It belongs to the draft once the dictation has ended, however it does. */
  spoken: string;
  start: () => void;
  /** Waits for the last words. */
  stop: () => void;
  /** Ends at once and keeps what was said. */
  abort: () => void;
  /** Ends at once as if nothing had been said. */
  cancel: () => void;
}

interface Options {
  /** The draft that is spoken into; with another one the dictation ends. */
  draft: string;
  /** Something more was said. */
  onSpeech: () => void;
  /** The dictation is over; its words are to go into the draft. */
  onKeep: (spoken: string) => void;
}

/** Speaking into a composer. Until it ends, the draft stays as it was. */
export function useDictation(options: Options): Dictation {
  const latest = useRef(options);
  useLayoutEffect(() => {
    latest.current = options;
  });
  const [shown, setShown] = useState({ listening: false, error: '', spoken: '' });

  const actions = useMemo(() => {
    /** The words of the dictation that this composer has started; null without one. */
    let own: { spoken: string } | null = null;
    const finish = (error = '') => {
      const ended = own;
      if (!ended) return;
      own = null;
      setShown({ listening: false, error, spoken: '' });
      if (ended.spoken) latest.current.onKeep(ended.spoken);
    };
    /** The text box has to be there again before it can take the words as if they had been typed. */
    const finishInView = (error = '') => {
      flushSync(() => setShown((held) => ({ ...held, listening: false })));
      finish(error);
    };
    return {
      start() {
        if (dictationBusy() || !micSupported()) return;
        const mine = { spoken: '' };
        own = mine;
        setShown({ listening: false, error: '', spoken: '' });
        void startDictation({
          onListening: () => own === mine && setShown((held) => ({ ...held, listening: true })),
          onSpoken(spoken) {
            if (own !== mine) return;
            mine.spoken = spoken;
            setShown((held) => ({ ...held, spoken }));
            latest.current.onSpeech();
          },
          onError: (sentence) => own === mine && finishInView(sentence),
          onEnded: () => own === mine && finishInView(),
        }).then((started) => {
          if (!started && own === mine) finish();
        });
      },
      stop: () => own && stopDictation(),
      abort() {
        if (!own) return;
        finish();
        abortDictation();
      },
      cancel() {
        if (!own) return;
        own.spoken = '';
        finishInView();
        abortDictation();
      },
    };
  }, []);
  const { draft } = options;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the words belong to one draft
  useLayoutEffect(() => actions.abort, [actions, draft]);

  return { supported: micSupported(), ...shown, ...actions };
}
