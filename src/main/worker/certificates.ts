import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import tls from 'node:tls';
import { getConfigDir } from './config-dir';

/** Where Linux systems keep the authorities that they trust. */
const ON_LINUX = ['/etc/ssl/certs/ca-certificates.crt', '/etc/pki/tls/certs/ca-bundle.crt', '/etc/ssl/ca-bundle.pem'];

const CERTIFICATE = /-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g;

/** Has all agents and terminals that this process starts trust the same as it does. */
export const trustEnv: { NODE_EXTRA_CA_CERTS?: string } = {};

const certificatesIn = (file = '') => (existsSync(file) ? (readFileSync(file, 'utf8').match(CERTIFICATE) ?? []) : []);

function trustedBySystem(): string[] {
  // Node 20 can't ask the system, and its types don't know that others can.
  const { getCACertificates } = tls as { getCACertificates?: (store: 'system') => string[] };
  return (
    getCACertificates?.('system') ?? certificatesIn([process.env.SSL_CERT_FILE ?? '', ...ON_LINUX].find(existsSync))
  );
}

/**
 * Node trusts a list of its own. From now on it also trusts what the system does, as a company's own authority, and what
 * NODE_EXTRA_CA_CERTS names, which Node itself reads only where it is set before the start.
 */
export function trustSystem(): void {
  const known = new Set(tls.rootCertificates.map((certificate) => certificate.replace(/\s/g, '')));
  const all = [...trustedBySystem(), ...certificatesIn(process.env.NODE_EXTRA_CA_CERTS)];
  const further = all.filter((certificate) => !known.has(certificate.replace(/\s/g, '')));
  if (further.length === 0) return;
  const { createSecureContext } = tls;
  // Each connection takes its certificates from here, whichever library makes it.
  tls.createSecureContext = (options) => {
    const secure = createSecureContext(options);
    if (!options?.ca) for (const certificate of further) secure.context.addCACert(certificate);
    return secure;
  };
  const file = join(getConfigDir(), 'certificates.pem');
  mkdirSync(getConfigDir(), { recursive: true, mode: 0o700 });
  writeFileSync(`${file}.tmp`, further.join('\n'));
  renameSync(`${file}.tmp`, file);
  trustEnv.NODE_EXTRA_CA_CERTS = file;
}

/** What to do where a connection failed because the server's certificate isn't trusted. */
export function untrustedSentence(error: unknown): string | undefined {
  const { message, cause, description, context } = Object(error);
  // Of what a socket asks for without a WebSocket only the text of the error is left.
  const [, polled] = /^Error: (.*)/.exec(context?.responseText) ?? [];
  const reasons = [message, cause?.message, description?.message, polled];
  // After a semicolon newer versions of Node say how to start them.
  const reason = reasons.map((text) => /^[^;]*certificate[^;]*/.exec(text)?.[0]).find(Boolean);
  if (!reason) return undefined;
  const advice = 'set NODE_EXTRA_CA_CERTS to the file of its authority and start Nuvra again.';
  return `This computer doesn't trust the server (${reason}). If your company issued its certificate, ${advice}`;
}
