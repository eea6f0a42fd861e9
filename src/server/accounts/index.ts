import { z } from 'zod';
import type { Feature, ServerContext } from '../core/app';
import { badInput, Failure } from '../core/failure';
import { sendsMail } from '../mail/mail';
import { pictureUrl, replacePicture } from '../pictures/picture';
import { registerAccountPages } from './account-pages';
import { registerEmailConfirmation } from './email-confirmation';
import { endToken } from './end-sign-ins';
import { claimCode } from './one-time-codes';
import { type PersonRow, personById, personName } from './people';
import { accountMigrations } from './schema';
import { registerSignInPages } from './sign-in-pages';
import { registerSignUpPages } from './sign-up-pages';
import { issueToken, personByToken } from './tokens';

const PHONE = /^\+[1-9]\d{6,14}$/;

function profile(ctx: ServerContext, { id, email, name, picture_id }: PersonRow) {
  return { user: { id, email, name }, name, avatarUrl: pictureUrl(ctx, picture_id) };
}

const voiceApproval = ({ phone, phone_opt_in }: PersonRow) => ({
  phoneE164: phone,
  optIn: phone_opt_in === 1,
  // This server places no calls.
  callingConfigured: false,
});

export const accounts: Feature = {
  name: 'accounts',
  migrations: accountMigrations,
  register(api, ctx, site) {
    const { db } = ctx;
    registerSignInPages(site, ctx);
    registerSignUpPages(site, ctx);
    registerEmailConfirmation(site, ctx);
    registerAccountPages(site, ctx);

    api.post(
      '/auth/pairing/claim',
      { config: { open: true }, bodyLimit: 4096, schema: { body: z.object({ code: z.string() }) } },
      (request) => {
        const personId = claimCode(db, request.body.code, 'open-app');
        if (!personId) throw badInput('That sign-in link has expired. Try signing in again.');
        return { token: issueToken(db, personId), ...profile(ctx, personById(db, personId)!) };
      },
    );

    api.post('/auth/logout', (request, reply) => {
      endToken(ctx, request.person.tokenId);
      return reply.status(204).send();
    });

    // The app answers a 401 here by signing out and wiping the person's offline chats. So only a token that has ended
    // gets one, and not a request that came without any.
    api.get('/auth/me', { config: { open: true } }, (request) => {
      const token = request.headers.authorization?.match(/^Bearer (.+)$/i)?.[1];
      if (!token) throw badInput('Sign in first.');
      const person = personByToken(db, token);
      if (!person) throw new Failure(401, 'Sign in again.');
      return profile(ctx, personById(db, person.id)!);
    });

    api.patch('/auth/profile', { schema: { body: z.object({ name: personName }) } }, (request) => {
      db.prepare('UPDATE people SET name = ? WHERE id = ?').run(request.body.name, request.person.id);
      // What is said over open connections bears the new name too.
      for (const { data } of ctx.io.sockets.sockets.values()) {
        if (data.person.id === request.person.id) data.person.name = request.body.name;
      }
      return profile(ctx, personById(db, request.person.id)!);
    });
    api.put('/auth/profile/avatar', { schema: { body: z.object({ dataUrl: z.string() }) } }, (request) => {
      replacePicture(db, { table: 'people', id: request.person.id }, request.body.dataUrl);
      return profile(ctx, personById(db, request.person.id)!);
    });
    api.delete('/auth/profile/avatar', (request) => {
      replacePicture(db, { table: 'people', id: request.person.id }, null);
      return profile(ctx, personById(db, request.person.id)!);
    });

    api.get('/auth/voice-approval', (request) => voiceApproval(personById(db, request.person.id)!));
    api.put(
      '/auth/voice-approval',
      { schema: { body: z.object({ phoneE164: z.string().max(40), optIn: z.boolean() }) } },
      (request) => {
        const phone = request.body.phoneE164.replace(/[\s().\-/]/g, '').replace(/^00/, '+');
        if (phone && !PHONE.test(phone)) {
          throw badInput('Write the number with its country code, for example +1 555 010 0199.');
        }
        const optIn = phone !== '' && request.body.optIn;
        db.prepare('UPDATE people SET phone = ?, phone_opt_in = ? WHERE id = ?').run(phone, +optIn, request.person.id);
        return voiceApproval(personById(db, request.person.id)!);
      },
    );

    api.get('/auth/mail-status', () => ({ enabled: sendsMail(ctx) }));
  },
};
