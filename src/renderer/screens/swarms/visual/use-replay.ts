import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useOnView } from '../../../lib/on-view';
import { AT_REST, type CastMember, type ReplayStep, scrubbedTo, startReplay } from './replay';

/** Runs the replay on display frames. It stands still while it can't be seen, and goes on where it was. */
export function useReplay(cast: CastMember[], onSelect: (id: string | null) => void) {
  const [state, setState] = useState(AT_REST);
  const onView = useOnView();
  const isRunning = state.playing && cast.length >= 2;
  const members = cast.map(({ id }) => id).join();
  const player = useRef<{ members: string; advance: ReturnType<typeof startReplay> }>(null);

  const start = useEffectEvent(() => startReplay(cast, state.asOf));
  const apply = useEffectEvent(({ change, select }: ReplayStep) => {
    // A frame can come between a press on Pause and the end of the effect.
    setState((state) => (state.playing ? { ...state, ...change } : state));
    if (select !== undefined) onSelect(select);
  });
  useEffect(() => {
    if (!isRunning) player.current = null;
    if (!isRunning || !onView) return;
    if (player.current?.members !== members) player.current = { members, advance: start() };
    const { advance } = player.current;
    let last: number | undefined;
    let frame = requestAnimationFrame(function onFrame(now) {
      const step = advance(now - (last ?? now));
      last = now;
      frame = requestAnimationFrame(onFrame);
      if (step) apply(step);
    });
    return () => cancelAnimationFrame(frame);
  }, [isRunning, onView, members]);

  return {
    ...state,
    playing: isRunning,
    toggle: () => setState({ ...state, playing: !isRunning }),
    scrub: (value: number) => setState(scrubbedTo(value, cast)),
    reset: () => setState(AT_REST),
  };
}

export type Replay = ReturnType<typeof useReplay>;
