import { hostname } from 'node:os';
import type { ConnectingMachine } from '../../../common/api/machines';
import { trustSystem, untrustedSentence } from '../certificates';
import { refusesRoot } from '../refuses-root';
import { parseCredential, readCredential, saveCredential } from './credential';

const TIMEOUT_MS = 30_000;

/** Redeems a setup token. The stored credential is replaced only by one that the server has given. */
export async function connect({ token, name, ...flags }: { token?: string; server?: string; name?: string }) {
  if (!token) throw new Error('--token is required. Get one from Nuvra → Machines → Add machine.');
  const server = (flags.server || process.env.PLOVE_SERVER_URL || readCredential()?.server)?.replace(/\/+$/, '');
  if (!server || !/^https?:\/\//.test(server)) {
    throw new Error("Give the server's address with --server, beginning with http:// or https://.");
  }

  trustSystem();
  const machine: ConnectingMachine = { token, hostname: hostname(), os: process.platform, arch: process.arch, name };
  const response = await fetch(`${server}/api/machines/connect`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(machine),
    // A redirect would carry the token to another address.
    redirect: 'manual',
    signal: AbortSignal.timeout(TIMEOUT_MS),
  }).catch((error: Error & { cause?: { code?: string } }) => {
    throw new Error(untrustedSentence(error) ?? `${server} can't be reached (${error.cause?.code ?? error.message}).`);
  });

  const answer = Object(await response.json().catch(() => null));
  const credential = response.ok ? parseCredential({ ...answer, server }) : null;
  if (!credential) {
    throw new Error(
      typeof answer.error === 'string'
        ? answer.error
        : `${server} didn't answer like a Nuvra server (${response.status}).`,
    );
  }
  const former = readCredential();
  saveCredential(credential);
  console.log(`Connected to ${server} as ${answer.name}.`);
  if (former) {
    console.log(
      'Until now this was another machine in Nuvra, which goes offline with its agents. To keep both, connect each as a user of its own.',
    );
  }
  if (refusesRoot())
    console.log('Claude Code refuses to work as root. To use it, set this machine up as another user.');
}
