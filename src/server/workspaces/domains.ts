import { domainToASCII } from 'node:url';
import { badInput } from '../core/failure';

const HOST_NAME = /^(?=.{4,253}$)([a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?\.)+[a-z][a-z0-9-]*[a-z0-9]$/;

/** Domains as people type them, with an "@" or in capitals, become plain host names. */
export function readDomains(typed: string[]): string[] {
  const hosts = typed.map((text) => {
    const host = domainToASCII(text.trim().replace(/^@/, '').toLowerCase());
    const shown = text.length > 80 ? `${text.slice(0, 80)}…` : text;
    if (!HOST_NAME.test(host)) throw badInput(`“${shown}” isn’t an e-mail domain.`);
    return host;
  });
  return [...new Set(hosts)];
}
