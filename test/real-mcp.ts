/** MCP servers that other people wrote, each in a process of its own. */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { connect } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { freePort } from './free-port';

export interface RealMcp {
  url: string;
  /** On the same port, without the sessions that it had. */
  restart(): Promise<void>;
  stop(): Promise<void>;
}

const isListening = (port: number) =>
  new Promise<boolean>((done) => {
    const socket = connect(port, 'localhost', () => done(Boolean(socket.end()))).on('error', () => done(false));
  });

/** The ports are its whole environment: one of the tools prints it. */
async function start(script: string, args: string[], ports: Record<string, number>, url: string): Promise<RealMcp> {
  const path = fileURLToPath(new URL(`../node_modules/@modelcontextprotocol/${script}`, import.meta.url));
  const env = Object.fromEntries(Object.entries(ports).map(([name, port]) => [name, String(port)]));
  let child: ChildProcess;
  async function launch(): Promise<void> {
    child = spawn(process.execPath, [path, ...args], { env, stdio: 'ignore' });
    for (const port of Object.values(ports)) {
      while (!(await isListening(port))) {
        if (child.exitCode !== null) throw new Error(`${script} didn’t start.`);
        await sleep(50);
      }
    }
  }
  const stop = async () => void (child.kill('SIGKILL') && (await once(child, 'exit')));
  await launch();
  return { url, stop, restart: () => stop().then(launch) };
}

export async function startEverything(transport: 'streamableHttp' | 'sse'): Promise<RealMcp> {
  const PORT = await freePort();
  const url = `http://127.0.0.1:${PORT}/${transport === 'sse' ? 'sse' : 'mcp'}`;
  return start('server-everything/dist/index.js', [transport], { PORT }, url);
}

/** The SDK's example, which lets everybody in who goes through its OAuth. */
export async function startOauthExample(): Promise<RealMcp> {
  const ports = { MCP_PORT: await freePort(), MCP_AUTH_PORT: await freePort() };
  const script = 'sdk/dist/esm/examples/server/simpleStreamableHttp.js';
  return start(script, ['--oauth', '--oauth-strict'], ports, `http://localhost:${ports.MCP_PORT}/mcp`);
}
