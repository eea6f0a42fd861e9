import type { FastifyRequest } from 'fastify';
import ipaddr from 'ipaddr.js';
import type { ServerContext } from '../core/app';
import { type Attempts, createAttempts } from '../core/attempts';
import type { Database } from '../core/database';
import { putRow } from '../core/insert-row';
import { perServer } from '../core/per-server';

const QUARTER_HOUR = 15 * 60_000;
const MAX_KNOWN_ADDRESSES = 50;

export const TOO_MANY = 'There were too many tries. Wait a quarter of an hour, then try again.';

const createCounters = () => ({
  /** One account from one address: somebody guesses a password. */
  pair: createAttempts(10, QUARTER_HOUR),
  /** One address, whatever the account: somebody goes through a list. */
  address: createAttempts(100, QUARTER_HOUR),
  /** One account, whatever the address: somebody has many computers. */
  account: createAttempts(30, QUARTER_HOUR),
});

/** Counted apart, so that guesses at a password don't close the way to a new one. */
const counters = perServer(() => ({
  password: createCounters(),
  mail: createCounters(),
  'sign-up': createCounters(),
}));

/** Where a request comes from. Whoever has one IPv6 address has its whole /64. */
function addressOf({ ip }: FastifyRequest): string {
  if (!ipaddr.isValid(ip)) return 'unknown';
  const address = ipaddr.process(ip);
  return address instanceof ipaddr.IPv6 ? `${address.parts.slice(0, 4).join(':')}/64` : address.toString();
}

/** Guesses from elsewhere never lock a person out of an address where they have signed in. */
export function rememberAddress(db: Database, personId: string, request: FastifyRequest): void {
  putRow(db, 'sign_in_addresses', { person_id: personId, address: addressOf(request), at: Date.now() });
  db.prepare(
    `DELETE FROM sign_in_addresses WHERE person_id = @personId AND address NOT IN
       (SELECT address FROM sign_in_addresses WHERE person_id = @personId ORDER BY at DESC LIMIT @max)`,
  ).run({ personId, max: MAX_KNOWN_ADDRESSES });
}

const isKnownAddress = (db: Database, email: string, address: string) =>
  db
    .prepare(
      'SELECT 1 FROM sign_in_addresses a JOIN people p ON p.id = a.person_id WHERE p.email = ? AND a.address = ?',
    )
    .get(email, address) !== undefined;

/**
 * Counts a try at somebody's account; null when there were too many. It is counted before the password is checked, so
 * that guesses in parallel count too, and `succeed` takes it back.
 */
export function takeTry(
  ctx: ServerContext,
  kind: keyof ReturnType<typeof counters>,
  request: FastifyRequest,
  email: string,
): { succeed(): void } | null {
  const counter = counters(ctx)[kind];
  const address = addressOf(request);
  const pair = `${address} ${email}`;
  const wanted: [Attempts, string][] = [
    [counter.pair, pair],
    [counter.address, address],
  ];
  if (!isKnownAddress(ctx.db, email, address)) wanted.push([counter.account, email]);
  const taken = wanted.filter(([attempts, key]) => attempts.take(key));
  const refund = () => {
    for (const [attempts, key] of taken) attempts.refund(key);
  };
  if (taken.length < wanted.length) {
    refund();
    return null;
  }
  return {
    succeed() {
      refund();
      counter.pair.forget(pair);
    },
  };
}
