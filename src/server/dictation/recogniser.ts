import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import { keyForRun } from '../keys/provider-keys';
import { roleIn } from '../workspaces/workspace-of';
import { findLocalRecogniser, listenLocally } from './local-recogniser';
import type { Listener, Speech } from './speech';
import { listenWithService, type TranscriptionService } from './transcription';

/** Each is a process with a model of its own in memory. */
const MAX_LOCAL = 8;

export interface Speaker {
  personId: string;
  /** The workspace that their window has selected. It is the page's word, so unchecked. */
  orgId: string | null;
}

function serviceFor(ctx: ServerContext, { personId, orgId }: Speaker): TranscriptionService | null {
  const { speech, openaiApi } = ctx.config;
  // A stored key never goes to this address.
  if (speech.url) return { url: speech.url, key: speech.key, model: speech.model };
  if (speech.skipsOpenai) return null;
  const storedKey = () => keyForRun(ctx, personId, orgId && roleIn(ctx.db, orgId, personId) ? orgId : '', 'openai');
  const key = storedKey();
  return key ? { url: openaiApi, key, model: speech.model, isWithdrawn: () => storedKey() !== key } : null;
}

/** `listen` starts the best recogniser that the speaker has, or returns the sentence that says why there is none. */
export const recogniser = perServer((ctx) => {
  const local = new Set<Listener>();
  return {
    listen(speech: Speech, speaker: Speaker): Listener | string {
      const service = serviceFor(ctx, speaker);
      if (service) return listenWithService(service, speech);
      const program = findLocalRecogniser(ctx.config.speech.programPath);
      if (!program) {
        const packages = 'pocketsphinx and pocketsphinx-en-us on the server’s computer';
        return ctx.config.speech.skipsOpenai
          ? `Voice typing needs the packages ${packages}.`
          : `Voice typing needs an OpenAI key in Settings, or the packages ${packages}.`;
      }
      if (local.size >= MAX_LOCAL) return 'Too many people are dictating on this server. Try again in a moment.';
      const listener = listenLocally(program, speech);
      local.add(listener);
      return {
        ...listener,
        close() {
          local.delete(listener);
          listener.close();
        },
      };
    },
  };
});
