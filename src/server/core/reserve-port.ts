import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import type { Server as HttpServer } from 'node:http';
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net';
import { DEFAULT_PORT, isOnlyHere, type ServerConfig } from './config';
import { type DataFolder, readText, takeDataFolder } from './data-folder';

/** A server's data folder and port. Taken before its code is loaded, so that the app's window needn't wait for that. */
export interface ReservedPort {
  folder: DataFolder;
  url: string;
  /** Gives the port to the server, with the connections that have waited for it. */
  handOver(server: HttpServer): Promise<void>;
  /** For a server that could not start. */
  giveUp(): void;
}

/** Fails with `AlreadyRunning` when another server works with the same data folder. */
export async function reservePort(config: ServerConfig, patienceMs?: number): Promise<ReservedPort> {
  const folder = await takeDataFolder(config.dataDir, patienceMs);
  const waiting: Socket[] = [];
  const door = createServer({ pauseOnConnect: true, allowHalfOpen: true, noDelay: true }, (socket) => {
    waiting.push(socket.on('error', () => {}));
  });
  function giveUp(): void {
    door.close();
    for (const socket of waiting) socket.destroy();
    folder.release();
  }
  async function handOver(server: HttpServer): Promise<void> {
    await once(server.listen(door), 'listening');
    for (const socket of waiting.splice(0)) {
      server.emit('connection', socket);
      socket.resume();
    }
  }
  try {
    return { folder, url: await listen(door, config, folder), handOver, giveUp };
  } catch (error) {
    giveUp();
    throw error;
  }
}

/**
 * A saved sign-in counts for one exact address, so the server comes back to the port that it had last. Only one that
 * nobody reaches from elsewhere takes another instead: a whole team would look for it in vain.
 */
async function listen(door: Server, config: ServerConfig, folder: DataFolder): Promise<string> {
  const { host } = config;
  const bind = (port: number) => once(door.listen({ host, port }), 'listening');
  const known = Number(readText(folder.path('port')));
  const mayMove = config.port === null && (!known || isOnlyHere(config));
  try {
    await bind(config.port ?? (known || DEFAULT_PORT));
  } catch (error) {
    if (!mayMove || (error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
    await bind(0);
  }
  const bound = (door.address() as AddressInfo).port;
  // A full disk would take the old content and leave nothing.
  if (bound !== known) writeFileSync(folder.path('port'), String(bound));
  // An address that means "every one" is none that a browser could open.
  const name = host === '0.0.0.0' ? '127.0.0.1' : host === '::' ? '::1' : host;
  return `http://${name.includes(':') ? `[${name}]` : name}:${bound}`;
}
