import { clamp } from '../../../lib/curves';
import type { RevealSettings } from './looks';
import { endOf } from './timeline';

/** Real seconds of the fade at the end of a hold. */
const OUTRO = 0.5;
/** A stalled page slows the reveal down rather than skip it. */
const MAX_STEP = 0.1;

export interface PlaybackInputs {
  settings: RevealSettings;
  loop: boolean;
  speed: number;
  /** Stops the clock at this moment. */
  time?: number;
}

export interface Playback {
  time: number;
  /** Real seconds of hold and fade that are left. */
  pauseLeft: number;
  outro: number;
  playing: boolean;
}

export const FROM_START: Playback = { time: 0, pauseLeft: 0, outro: 0, playing: true };

/** Where the reveal is after some more real seconds. */
export function advance(now: Playback, seconds: number, inputs: PlaybackInputs, isReduced: boolean): Playback {
  const dt = clamp(seconds, 0, MAX_STEP);
  const end = endOf(inputs.settings);
  const hold = Math.max(0.05, inputs.settings.hold);
  if (isReduced) return { ...FROM_START, time: end, playing: false };
  if (inputs.time !== undefined) {
    return { ...FROM_START, time: inputs.time, outro: clamp((inputs.time - end - hold) / OUTRO), playing: false };
  }
  if (!now.playing) return now;
  if (now.pauseLeft > 0) {
    const pauseLeft = now.pauseLeft - dt;
    return pauseLeft > 0 ? { ...now, pauseLeft, outro: clamp(1 - pauseLeft / OUTRO) } : FROM_START;
  }
  const time = now.time + dt * Math.max(0.05, inputs.speed);
  if (time < end) return { ...now, time };
  return { time: end, outro: 0, pauseLeft: inputs.loop ? hold + OUTRO : 0, playing: inputs.loop };
}
