import { setTimeout as sleep } from 'node:timers/promises';
import { z } from 'zod';
import { oneLine } from '../../common/shorten';
import { phraseCutter } from './phrases';
import type { Listener, Speech } from './speech';
import { wavOf } from './wav';

/** Anything that offers OpenAI's transcription call. */
export interface TranscriptionService {
  url: string;
  key: string | null;
  model: string;
  timeoutMs?: number;
  /** Whether the speaker has lost the key since the dictation began. */
  isWithdrawn?: () => boolean;
}

const TIMEOUT_MS = 15_000;
const RETRY_PAUSE_MS = 300;
const MAX_ANSWER_BYTES = 64 * 1024;

const transcript = z.object({ text: z.string() });

/** A failure is one of our own sentences: a service's words may quote the key. */
type Outcome = { text: string } | { failure: string };

function refusal(status: number): string {
  if (status === 401 || status === 403) return 'The transcription service refused the key.';
  if (status === 429) return 'The transcription service is busy, or the key’s quota is used up.';
  return `The transcription service failed with status ${status}.`;
}

async function readTranscript({ body }: Response): Promise<Outcome> {
  const nonsense = { failure: 'The transcription service’s answer could not be read.' };
  let bytes = Buffer.alloc(0);
  for await (const chunk of body ?? []) {
    bytes = Buffer.concat([bytes, chunk]);
    if (bytes.length > MAX_ANSWER_BYTES) return nonsense;
  }
  try {
    return transcript.parse(JSON.parse(bytes.toString()));
  } catch {
    return nonsense;
  }
}

async function request(service: TranscriptionService, phrase: Buffer, closed: AbortSignal): Promise<Outcome> {
  if (service.isWithdrawn?.()) return { failure: 'The key for voice typing is no longer available.' };
  const form = new FormData();
  form.set('file', new Blob([wavOf(phrase)], { type: 'audio/wav' }), 'speech.wav');
  form.set('model', service.model);
  form.set('response_format', 'json');
  // A timer of our own: Node 20 may collect a timeout signal that only `AbortSignal.any` holds.
  const late = new AbortController();
  const timer = setTimeout(() => late.abort(), service.timeoutMs ?? TIMEOUT_MS);
  try {
    const response = await fetch(`${service.url}/audio/transcriptions`, {
      method: 'POST',
      headers: service.key ? { Authorization: `Bearer ${service.key}` } : {},
      body: form,
      // The sound goes to the address that was set and to no other.
      redirect: 'manual',
      signal: AbortSignal.any([closed, late.signal]),
    });
    if (response.ok) return await readTranscript(response);
    await response.body?.cancel();
    return { failure: refusal(response.status) };
  } catch {
    return { failure: `The transcription service ${late.signal.aborted ? 'didn’t answer' : 'could not be reached'}.` };
  } finally {
    clearTimeout(timer);
  }
}

/** Sends each phrase while the person speaks on, and reports the texts in the order spoken. */
export function listenWithService(service: TranscriptionService, speech: Speech): Listener {
  const closing = new AbortController();
  const { signal } = closing;
  let reported = Promise.resolve();

  async function transcribe(phrase: Buffer): Promise<Outcome> {
    const first = await request(service, phrase, signal);
    if ('text' in first || signal.aborted) return first;
    await sleep(RETRY_PAUSE_MS);
    return request(service, phrase, signal);
  }

  const cutter = phraseCutter((phrase) => {
    const answer = transcribe(phrase);
    reported = reported.then(async () => {
      const outcome = await answer;
      if (signal.aborted) return;
      if ('text' in outcome) return speech.final(oneLine(outcome.text));
      closing.abort();
      speech.fail(outcome.failure);
    });
  });

  return {
    hear: cutter.write,
    finish() {
      cutter.end();
      return reported;
    },
    close: () => closing.abort(),
  };
}
