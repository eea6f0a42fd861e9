import { createHash } from 'node:crypto';
import { hostname } from 'node:os';

/** What servers know a computer by, whatever its name is. */
export interface ComputerKey {
  id: string;
  /** Earlier versions went by the host name, and their agents look for this computer there. */
  hostName?: string;
}

/** The same for one person on one computer, always. */
export function generateWorkerId(
  email: string,
  { id, hostName = id ?? hostname() }: Partial<ComputerKey> = {},
): string {
  return createHash('sha256').update(`${hostName}-${email}`).digest('hex').slice(0, 16);
}
