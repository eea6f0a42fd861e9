import { X509Certificate } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import tls from 'node:tls';
import { getConfigDir } from './config-dir';
import { writePrivateFile } from './private-file';

/** Where Linux systems keep the authorities that they trust. */
const ON_LINUX = ['/etc/ssl/certs/ca-certificates.crt', '/etc/pki/tls/certs/ca-bundle.crt', '/etc/ssl/ca-bundle.pem'];

const CERTIFICATE = /-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g;

/** Has all agents and terminals that this process starts trust the same as it does. */
export const trustEnv: { NODE_EXTRA_CA_CERTS?: string } = {};

/** As with Node itself, a file that isn't there or can't be read keeps nothing from starting. */
function certificatesIn(file = ''): string[] {
  try {
    return readFileSync(file, 'utf8').match(CERTIFICATE) ?? [];
  } catch {
    return [];
  }
}

/** Programs read a file of certificates only as far as the first one that is damaged. */
function isWhole(certificate: string): boolean {
  try {
    return Boolean(new X509Certificate(certificate));
  } catch {
    return false;
  }
}

/** Types of Node 20 don't know what newer versions can do. */
const newer = tls as {
  getCACertificates?: (store: 'system') => string[];
  setDefaultCACertificates?: (certificates: string[]) => void;
};

const trustedBySystem = () =>
  newer.getCACertificates?.('system') ??
  certificatesIn([process.env.SSL_CERT_FILE ?? '', ...ON_LINUX].find(existsSync));

/** Has each connection trust these besides Node's own, whichever library makes it. */
function trust(further: string[]): void {
  if (newer.setDefaultCACertificates) {
    newer.setDefaultCACertificates([...tls.rootCertificates, ...further]);
    return;
  }
  const { createSecureContext } = tls;
  tls.createSecureContext = (options) => {
    const secure = createSecureContext(options);
    if (!options?.ca) for (const certificate of further) secure.context.addCACert(certificate);
    return secure;
  };
}

const withoutBlanks = (text: string) => text.replace(/\s/g, '');

/**
 * Node trusts a list of its own. From now on it also trusts what the system does, as a company's own authority, and what
 * NODE_EXTRA_CA_CERTS names, which Node itself reads only where it is set before the start.
 */
export function trustSystem(): void {
  const all = [...trustedBySystem(), ...certificatesIn(process.env.NODE_EXTRA_CA_CERTS)];
  const unknown = new Map(all.map((certificate) => [withoutBlanks(certificate), certificate]));
  for (const known of tls.rootCertificates) unknown.delete(withoutBlanks(known));
  const further = [...unknown.values()].filter(isWhole);
  if (further.length === 0) return;
  trust(further);
  trustEnv.NODE_EXTRA_CA_CERTS = writePrivateFile(getConfigDir(), 'certificates.pem', further.join('\n'));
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
  const advice = 'quit Nuvra and start it with NODE_EXTRA_CA_CERTS set to the file of its authority.';
  return `This computer doesn't trust the server (${reason}). If your company issued its certificate, ${advice}`;
}
