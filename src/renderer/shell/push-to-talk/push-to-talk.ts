import { abortDictation, dictationBusy, startDictation, stopDictation } from '../../api/dictation';
import { listen } from '../../lib/listen';
import {
  applySpokenToField,
  isPushToTalkField,
  isPushToTalkKey,
  type PushToTalkTarget,
  restoreField,
  targetOf,
} from './target';

const HOLD_MS = 180;
const HINT_MS = 4000;

export type PushToTalkView =
  | { phase: 'idle' }
  | { phase: 'starting' | 'listening' | 'finishing'; box: DOMRect }
  | { phase: 'failed'; hint: string };

export const IDLE: PushToTalkView = { phase: 'idle' };

export interface PushToTalk {
  /** Ends the dictation and takes its words back. */
  cancel(): void;
  dispose(): void;
}

/** Dictates into the focused field of the window for as long as Alt is held. */
export function startPushToTalk(show: (view: PushToTalkView) => void): PushToTalk {
  /** Set while the window's dictation is ours. */
  let target: PushToTalkTarget | null = null;
  let element: HTMLElement | null = null;
  let holdTimer: ReturnType<typeof setTimeout> | undefined;
  let hintTimer: ReturnType<typeof setTimeout> | undefined;

  function clear(view = IDLE): void {
    target = null;
    element = null;
    show(view);
  }

  function abort(): void {
    if (!target) return;
    clear();
    abortDictation();
  }

  async function begin(field: HTMLElement): Promise<void> {
    if (document.activeElement !== field || dictationBusy()) return;
    const own = targetOf(field);
    const box = field.getBoundingClientRect();
    target = own;
    element = field;
    clearTimeout(hintTimer);
    show({ phase: 'starting', box });
    const isStarted = await startDictation({
      onSpoken: (spoken) => (field.isConnected ? applySpokenToField(own, spoken) : abort()),
      onListening: () => show({ phase: 'listening', box }),
      onFinishing: () => show({ phase: 'finishing', box }),
      onError(hint) {
        clear({ phase: 'failed', hint });
        hintTimer = setTimeout(() => show(IDLE), HINT_MS);
      },
      onEnded: () => clear(),
    });
    if (!isStarted && target === own) clear();
  }

  function release(): void {
    clearTimeout(holdTimer);
    if (target) stopDictation();
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.repeat) return;
    clearTimeout(holdTimer);
    // On a Mac, Option types signs such as @ and [, and moves or deletes by words. Enter sends what was said so far.
    if (target && event.altKey && !/^(Alt|Enter|Escape)$/.test(event.key)) abort();
    const field = document.activeElement;
    if (isPushToTalkKey(event) && isPushToTalkField(field) && !dictationBusy()) {
      holdTimer = setTimeout(() => void begin(field), HOLD_MS);
    }
  }

  function onKeyUp(event: KeyboardEvent): void {
    if (event.code !== 'AltLeft' && event.code !== 'AltRight') return;
    // Alt alone would move the focus to the browser's menu.
    if (target) event.preventDefault();
    release();
  }

  const stopKeys = listen(window, { keydown: onKeyDown, keyup: onKeyUp }, { capture: true });
  // Captured, it would hear of every field that is left, too.
  const stopBlur = listen(window, { blur: release });

  return {
    cancel() {
      if (target && element?.isConnected) restoreField(target);
      abort();
    },
    dispose() {
      stopKeys();
      stopBlur();
      clearTimeout(holdTimer);
      clearTimeout(hintTimer);
      abort();
    },
  };
}
