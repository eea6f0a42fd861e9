import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto';

const COST = 2 ** 15;

export const PASSWORD_MIN = 8;
export const PASSWORD_MAX = 200;

let commonPasswords: Promise<Set<string>> | undefined;

/** Why a text can't be a new password; null when it can. */
export async function passwordFault(password: string): Promise<string | null> {
  if (password.length < PASSWORD_MIN) return `The password needs at least ${PASSWORD_MIN} characters.`;
  if (password.length > PASSWORD_MAX) return `The password can have at most ${PASSWORD_MAX} characters.`;
  commonPasswords ??= import('@zxcvbn-ts/language-common').then(
    ({ dictionary }) => new Set(dictionary['passwords-common']),
  );
  const isCommon = (await commonPasswords).has(password.normalize('NFKC').toLowerCase());
  return isCommon ? 'That password is among the first that anybody would guess. Choose another.' : null;
}

function derive(password: string, salt: Buffer, cost: number): Promise<Buffer> {
  return new Promise((done, fail) =>
    scrypt(password.normalize('NFKC'), salt, 32, { N: cost, r: 8, p: 1, maxmem: 256 * cost * 8 }, (error, key) =>
      error ? fail(error) : done(key),
    ),
  );
}

/** The cost stands with the hash, so that it can grow without locking anyone out. */
export async function hashPassword(password: string, cost = COST): Promise<string> {
  const salt = randomBytes(16);
  return `scrypt:${cost}:${salt.toString('base64')}:${(await derive(password, salt, cost)).toString('base64')}`;
}

/** Takes the same time for an account that doesn't exist, so that nobody learns who has one. */
export async function isPassword(password: string, stored: string | undefined): Promise<boolean> {
  const [, cost = String(COST), salt = '', hash = ''] = stored?.split(':') ?? [];
  const key = await derive(password, Buffer.from(salt, 'base64'), Number(cost));
  const wanted = Buffer.from(hash, 'base64');
  return wanted.length === key.length && timingSafeEqual(wanted, key);
}
