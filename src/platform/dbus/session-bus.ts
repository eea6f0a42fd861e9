import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { MessageBus } from 'dbus-native';

export type SessionBus = () => Promise<MessageBus | null>;

function busAddress({ DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR }: NodeJS.ProcessEnv): string | null {
  if (DBUS_SESSION_BUS_ADDRESS) return DBUS_SESSION_BUS_ADDRESS;
  const usual = XDG_RUNTIME_DIR && join(XDG_RUNTIME_DIR, 'bus');
  return usual && existsSync(usual) ? `unix:path=${usual}` : null;
}

async function connect(address: string): Promise<MessageBus | null> {
  const { createClient } = await import('dbus-native');
  const bus = createClient({ busAddress: address, plainValues: true, timeout: 5000 });
  const failed = new Promise<null>((resolve) => {
    bus.connection.on('error', () => resolve(null));
    bus.connection.on('close', () => resolve(null));
  });
  return Promise.race([bus.getId().then(() => bus), failed]).catch(() => null);
}

/** The bus on which a Linux desktop offers its services, connected on first use. Null where there is none. */
export function sessionBus(env: NodeJS.ProcessEnv = process.env): SessionBus {
  let connection: Promise<MessageBus | null> | null = null;
  return () => {
    const address = process.platform === 'linux' ? busAddress(env) : null;
    connection ??= address === null ? Promise.resolve(null) : connect(address).catch(() => null);
    return connection;
  };
}
