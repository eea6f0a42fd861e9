import type { LookupAddress } from 'node:dns';
import { lookup } from 'node:dns/promises';
import ipaddr from 'ipaddr.js';
import type { ServerContext } from '../../core/app';
import { hostsAgents } from '../../core/config';
import { badInput, Failure } from '../../core/failure';
import { withDeadline } from './outside-error';

const PRIVATE_RANGES = ['loopback', 'private', 'uniqueLocal', 'carrierGradeNat'];
/** The metadata services of clouds that lie outside the link-local range. */
const METADATA = ['fd00:ec2::254', 'fd20:ce::254', '100.100.100.200', '168.63.129.16'];
const LOOKUP_MS = 5000;

function kindOf(text: string): 'public' | 'private' | 'forbidden' {
  let address = ipaddr.process(text);
  // A NAT64 gateway passes it on to the IPv4 address at its end.
  if (address.range() === 'rfc6052') address = ipaddr.fromByteArray(address.toByteArray().slice(12));
  if (METADATA.includes(address.toString())) return 'forbidden';
  if (PRIVATE_RANGES.includes(address.range())) return 'private';
  const isGlobal = address.kind() === 'ipv4' || address.match(ipaddr.parseCIDR('2000::/3'));
  return address.range() === 'unicast' && isGlobal ? 'public' : 'forbidden';
}

/** The address that somebody has typed. */
export function parseMcpUrl(text: string): URL {
  const url = URL.canParse(text) ? new URL(text) : null;
  if (!url || !isWeb(url)) throw badInput('That is no web address. Begin it with https://.');
  return url;
}

const isWeb = ({ protocol }: URL) => protocol === 'https:' || protocol === 'http:';
const hostOf = ({ hostname }: URL) => hostname.replace(/^\[|\]$/g, '');

/**
 * How far out the servers were that have spoken so far: none public, one that the connection's own server named, or
 * that server itself. It only ever moves outward, so a name that changes its address wins nothing.
 */
export type Reach = 'private' | 'named public' | 'public';

/** Which addresses one connection may reach: its own, and those that its server names. */
export interface AddressGuard {
  reach: Reach;
  /** Refuses what needs no look-up: another scheme, or an address written as a number. */
  checkLiteral(url: URL): void;
  /** The addresses of a name that may be connected to. */
  resolve(host: string): Promise<LookupAddress[]>;
}

export function addressGuard(ctx: Pick<ServerContext, 'config'>, home: URL, reach: Reach = 'private'): AddressGuard {
  const allowsPrivate = ctx.config.privateMcp || hostsAgents(ctx);

  function allowed(host: string, addresses: LookupAddress[]): LookupAddress[] {
    const isHome = host === hostOf(home);
    const kinds = addresses.map(({ address }) => kindOf(address));
    if (kinds.includes('public') && guard.reach !== 'public') guard.reach = isHome ? 'public' : 'named public';
    const mayGoInward = allowsPrivate && (isHome ? guard.reach !== 'public' : guard.reach === 'private');
    const left = addresses.filter((_, i) => kinds[i] === 'public' || (kinds[i] === 'private' && mayGoInward));
    if (left.length > 0) return left;
    if (!isHome) throw badInput('The server names an address that may not be reached from here.');
    throw badInput(
      kinds.includes('private')
        ? 'This server doesn’t connect to addresses in its own network.'
        : 'That address is reserved and can’t be connected to.',
    );
  }

  const guard: AddressGuard = {
    reach,
    checkLiteral(url) {
      if (!isWeb(url)) throw badInput('The server names an address that is no web address.');
      const host = hostOf(url);
      if (ipaddr.isValid(host)) allowed(host, [{ address: host, family: 0 }]);
    },
    resolve: async (host) => allowed(host, await lookup(host, { all: true })),
  };
  return guard;
}

/** Refuses an address before anything is stored. A name that doesn't resolve now passes: every connect asks again. */
export async function checkAddress(guard: AddressGuard, url: URL): Promise<void> {
  guard.checkLiteral(url);
  await withDeadline(LOOKUP_MS, () => guard.resolve(hostOf(url))).catch((error) => {
    if (error instanceof Failure && error.status === 400) throw error;
  });
}
