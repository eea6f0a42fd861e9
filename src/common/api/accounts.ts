import { z } from 'zod';
import { nameText } from '../name-text';
import { answer, type Endpoints } from './endpoint';
import { pictureText } from './file-text';

export interface Profile {
  user: { id: string; email: string; name: string };
  name: string;
  avatarUrl: string | null;
}

export interface VoiceApprovalSettings {
  phoneE164: string;
  optIn: boolean;
  callingConfigured: boolean;
}

export const PHONE_HINT = 'Write the number with its country code, for example +1 555 010 0199.';

export const personName = nameText
  .min(1, 'Your name can’t be empty.')
  .max(80, 'Your name can have at most 80 characters.');

export const accountEndpoints = {
  'POST /auth/pairing/claim': {
    open: true,
    bodyLimit: 4096,
    body: z.object({ code: z.string() }),
    answer: answer<Profile & { token: string }>(),
  },
  'POST /auth/logout': {},
  // Open, because it checks the token itself.
  'GET /auth/me': { open: true, answer: answer<Profile>() },

  'PATCH /auth/profile': { body: z.object({ name: personName }), answer: answer<Profile>() },
  'PUT /auth/profile/avatar': { body: z.object({ dataUrl: pictureText }), answer: answer<Profile>() },
  'DELETE /auth/profile/avatar': { answer: answer<Profile>() },

  'GET /auth/voice-approval': { answer: answer<VoiceApprovalSettings>() },
  'PUT /auth/voice-approval': {
    body: z.object({ phoneE164: z.string().max(40, PHONE_HINT), optIn: z.boolean() }),
    answer: answer<VoiceApprovalSettings>(),
  },

  'GET /auth/mail-status': { answer: answer<{ enabled: boolean }>() },
} satisfies Endpoints;
