import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { getConfigDir } from '../config-dir';
import { parseRecord, readText } from '../events/json';
import { writePrivateFile } from '../private-file';

/** What a machine gets for its setup token. */
export interface MachineCredential {
  server: string;
  machineId: string;
  credential: string;
}

/** The exit status after which a service manager must not start the worker again. */
export const NOT_CONNECTED_STATUS = 78;

export class NotConnected extends Error {
  override message = "This machine isn't connected. Get a setup command from Nuvra → Machines → Add machine.";
}

const CREDENTIAL = 'machine.json';
export const credentialFile = () => join(getConfigDir(), CREDENTIAL);

export function parseCredential(value: unknown): MachineCredential | null {
  const { server, machineId, credential } = Object(value);
  const isWhole = [server, machineId, credential].every((field) => typeof field === 'string' && field);
  return isWhole ? { server, machineId, credential } : null;
}

export const readCredential = (): MachineCredential | null => parseCredential(parseRecord(readText(credentialFile())));

export function requireCredential(): MachineCredential {
  const stored = readCredential();
  if (!stored) throw new NotConnected();
  return stored;
}

export function saveCredential(credential: MachineCredential): void {
  writePrivateFile(getConfigDir(), CREDENTIAL, JSON.stringify(credential, null, 2));
}

/** Leaves a newer credential alone: the machine may have been connected again while the worker ran. */
export function deleteCredential({ credential }: MachineCredential): void {
  if (readCredential()?.credential === credential) rmSync(credentialFile(), { force: true });
}
