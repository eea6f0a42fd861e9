import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { workerReady } from '../../src/server/testing/worker-ready';
import { median } from '../support/timing';
import type { GrownTeam } from './grown-team';
import { call, NEW_AGENT, playMachine } from './played-session';
import type { ServerProcess } from './server-process';

/** The load of 80 people. */
const [WINDOWS, STREAMS] = [200, 40];
const MEASURE_MS = 8000;
const WINDOWS_OF_ONE_PROCESS = 200;

const start = (kind: string) => fork(new URL('./clients.mjs', import.meta.url), [kind], { execArgv: [] });

async function ask<T>(child: ChildProcess, message: object): Promise<T> {
  child.send(message);
  return (await once(child, 'message'))[0];
}

/** How late text arrives, and how full the server's thread is, while so many times 80 people work. */
export async function atWork(server: ServerProcess, { people, orgIds }: GrownTeam, times: number) {
  const { url } = server;
  const [orgId] = orgIds as [string];
  const streams = Array.from({ length: STREAMS * times }, async (_, n) => {
    const person = people[n % people.length]!;
    const machineId = `laptop-${times}-${n}`;
    const { socket } = await playMachine(person, url, machineId);
    const roomId: string = (await call(person, url, 'POST', '/rooms', { name: `Session ${n}`, orgId })).id;
    const seat = { ...NEW_AGENT, machineId };
    const agentId: string = (await call(person, url, 'POST', `/rooms/${roomId}/agents`, seat)).id;
    // From here on it is another process's.
    socket.disconnect();
    return { token: person.token, roomId, agentId, ready: workerReady(machineId) };
  });
  const runs = await Promise.all(streams);
  const agents = start('agents');
  const windows = Array.from({ length: Math.ceil((WINDOWS * times) / WINDOWS_OF_ONE_PROCESS) }, () => start('windows'));
  try {
    await ask(agents, { url, runs });
    const tokens = Array.from({ length: WINDOWS_OF_ONE_PROCESS }, (_, n) => people[n % people.length]!.token);
    const rooms = runs.map(({ roomId }) => roomId);
    await Promise.all(windows.map((each) => ask(each, { url, orgId, tokens, rooms })));
    await sleep(MEASURE_MS / 4);
    await ask(agents, {});
    await server.held();
    await sleep(MEASURE_MS);
    const { busy } = await server.held();
    return { lateMs: median(await ask<number[]>(agents, {})), busy };
  } finally {
    for (const child of [agents, ...windows]) child.kill();
  }
}
