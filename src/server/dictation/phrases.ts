import { BYTES_PER_MS } from './speech';

const FRAME_MS = 50;
const FRAME_BYTES = FRAME_MS * BYTES_PER_MS;
const frames = (ms: number) => ms / FRAME_MS;

const PAUSE = frames(700);
const MAX_PHRASE = frames(15_000);
/** Sent before and after the voice, for its soft beginnings and endings. */
const MARGIN = frames(300);
/** Anything shorter is a click, such as that of the key. */
const MIN_VOICE = frames(150);
/** Speech from the very first frame passes for the room's noise until a quiet moment comes, so quiet is judged late. */
const UNDECIDED = frames(2000);
/** Where a phrase that is too long looks for a gap between two words. */
const GAP_SEARCH = frames(2000);

/** Root mean square, of 32,768. */
const MIN_VOICE_LEVEL = 150;
const VOICE_OVER_NOISE = 2.5;

interface Frame {
  samples: Buffer;
  level: number;
}

function levelOf(samples: Buffer): number {
  let sum = 0;
  for (let at = 0; at < samples.length; at += 2) sum += samples.readInt16LE(at) ** 2;
  return Math.sqrt(sum / (samples.length / 2));
}

/** Cuts sound into phrases at its pauses, and leaves out the silence between them. */
export function phraseCutter(onPhrase: (samples: Buffer) => void): { write(samples: Buffer): void; end(): void } {
  let rest: Buffer = Buffer.alloc(0);
  const pending: Frame[] = [];
  const recentLevels: number[] = [];

  /** The quietest twentieth of the recent frames is the room. */
  function voiceTest(): (frame: Frame) => boolean {
    const noise = Float64Array.from(recentLevels).sort()[Math.floor(recentLevels.length / 20)] ?? 0;
    const threshold = Math.max(MIN_VOICE_LEVEL, noise * VOICE_OVER_NOISE);
    return ({ level }) => level > threshold;
  }

  function cut(count: number, isVoice: (frame: Frame) => boolean): void {
    const taken = pending.splice(0, count);
    if (taken.filter(isVoice).length < MIN_VOICE) return;
    const from = Math.max(0, taken.findIndex(isVoice) - MARGIN);
    const phrase = taken.slice(from, taken.findLastIndex(isVoice) + 1 + MARGIN);
    onPhrase(Buffer.concat(phrase.map(({ samples }) => samples)));
  }

  function add(samples: Buffer): void {
    const level = levelOf(samples);
    pending.push({ samples, level });
    if (recentLevels.push(level) > MAX_PHRASE) recentLevels.shift();
    const isVoice = voiceTest();
    const lastVoice = pending.findLastIndex(isVoice);
    if (lastVoice < 0) pending.splice(0, pending.length - UNDECIDED);
    else if (pending.length - 1 - lastVoice >= PAUSE) cut(lastVoice + 1 + MARGIN, isVoice);
    else if (pending.length >= MAX_PHRASE) {
      const gap = pending
        .slice(-GAP_SEARCH)
        .reduce((quietest, each) => (each.level <= quietest.level ? each : quietest));
      cut(pending.indexOf(gap) + 1, isVoice);
    }
  }

  return {
    write(samples) {
      rest = Buffer.concat([rest, samples]);
      for (; rest.length >= FRAME_BYTES; rest = rest.subarray(FRAME_BYTES)) add(rest.subarray(0, FRAME_BYTES));
    },
    end() {
      if (rest.length > 0) pending.push({ samples: rest, level: levelOf(rest) });
      rest = Buffer.alloc(0);
      cut(pending.length, voiceTest());
    },
  };
}
