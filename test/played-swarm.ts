/** Plays the swarm of `swarm-script.ts` in a few seconds, with a program in Claude Code's place. All else is real. */
import { exec } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import type { McpServerSpec } from '../src/common/worker';
import { callTool } from './swarm-calls';
import { playCycle, type SwarmStep, whoIs } from './swarm-script';

/**
 * What the program posts as JSON. Folder and environment are those of the process that was started
 * as `claude`, and the commands of the script run with them.
 */
interface Run {
  prompt: string;
  cwd: string;
  env: NodeJS.ProcessEnv;
  server: McpServerSpec;
  /** The command that is asked before each call, where calls are checked. */
  hook?: string;
}

export type PlayedStep = ReturnType<typeof whoIs> & { step: SwarmStep; prompt: string };

/** Hands its run to the test's process, and prints what comes back. */
const program = (url: string) => `const args = process.argv.slice(2);
if (!args.includes('--mcp-config')) console.log('2.1.0 (Claude Code)');
else {
  const read = (option) => JSON.parse(require('fs').readFileSync(args[args.indexOf(option) + 1], 'utf8'));
  const { mcpServers } = read('--mcp-config');
  const hook = args.includes('--settings') ? read('--settings').hooks?.PreToolUse?.[0].hooks[0].command : undefined;
  const run = { prompt: args.at(-1), cwd: process.cwd(), env: process.env, server: mcpServers.plove_swarm, hook };
  require('http').request('${url}', { method: 'POST' }, (lines) => lines.pipe(process.stdout)).end(JSON.stringify(run));
}
`;

/** Why a command is refused; "" when it may run. */
async function refusalOf({ cwd, env, hook }: Run, command: string): Promise<string> {
  // Without a hook in the settings every command may run.
  if (!hook) return '';
  const call = { hook_event_name: 'PreToolUse', tool_name: 'Bash', tool_input: { command }, cwd };
  return new Promise((done) => {
    // A hook refuses by failing or by printing "deny"; what it wrote on both streams is then the
    // reason.
    const asked = exec(hook, { cwd, env }, (error, out, err) => done(error || out.includes('"deny"') ? out + err : ''));
    // Ending the input lets a hook that reads to the end get on with its answer.
    asked.stdin!.end(JSON.stringify(call));
  });
}

/** A call that a restart of the server cut off is made again. Null once the run is over. */
async function carryOut(run: Run, step: SwarmStep, isOver: () => boolean): Promise<string | null> {
  const { cwd, env, server } = run;
  // Only a tool call that threw comes round again; a shell step returns on its first pass.
  // `isOver` is asked before each try.
  while (!isOver()) {
    // False for a tool and "" for a command that may run: both go on below.
    const refusal = 'shell' in step && (await refusalOf(run, step.shell));
    if (refusal) return refusal;
    // The exit code is left out: a command that fails still gives its output as the result.
    if ('shell' in step) return new Promise((done) => exec(step.shell, { cwd, env }, (_, out, err) => done(out + err)));
    try {
      return (await callTool(server, step.tool, step.args)).text;
    } catch (error) {
      // A 401 isn't tried again; it leads to the null that ends the play.
      if ((error as { status?: number }).status === 401) break;
      await delay(50);
    }
  }
  return null;
}

export type PlayedSwarm = Awaited<ReturnType<typeof startPlayedSwarm>>;

/**
 * Each start of the installed `claude` becomes one request to this server, and the response
 * carries that run's output lines. `play` writes them while it walks through the script, so a run
 * lasts as long as its response is open.
 */
export async function startPlayedSwarm({ costUsd = 0.4 } = {}) {
  // Errors come up while a request is handled, where no test could catch them, so they wait here
  // for `stop`.
  const faults: unknown[] = [];

  async function play(run: Run, print: (line: object) => void, isOver: () => boolean): Promise<void> {
    const cycle = playCycle(run.prompt);
    print({ type: 'system', subtype: 'init', session_id: 'played' });
    // Each result goes into the cycle, which answers with the next step. The text given to the
    // first `next` reaches nobody. Calls are named `call-0`, `call-1` and so on.
    for (let next = cycle.next(''), count = 0; !next.done; count++) {
      const step = next.value;
      const id = `call-${count}`;
      const use =
        'shell' in step
          ? { name: 'Bash', input: { command: step.shell } }
          : { name: `mcp__plove_swarm__${step.tool}`, input: step.args };
      // Printed before the wait below, so that a call shows as begun while its agent is held back.
      print({ type: 'assistant', message: { id, content: [{ type: 'tool_use', id, ...use }] } });
      // Read from `played` at each step, so an assignment during a run counts from the next step
      // on. A promise holds the agent until it settles.
      await played.beforeStep({ ...whoIs(run.prompt), step, prompt: run.prompt });
      const content = await carryOut(run, step, isOver);
      // The output then ends without a `result` line.
      if (content === null) return;
      print({ type: 'user', message: { content: [{ type: 'tool_result', tool_use_id: id, content }] } });
      next = cycle.next(content);
    }
    const usage = { input_tokens: 9000, output_tokens: 700 };
    print({
      type: 'result',
      subtype: 'success',
      session_id: 'played',
      result: 'Done.',
      total_cost_usd: costUsd,
      usage,
    });
  }

  // When the program is killed its connection closes, `response.destroyed` turns true and the play
  // ends. Errors after that point aren't kept as faults.
  const server = createServer((request, response) => {
    const print = (line: object) => response.write(`${JSON.stringify(line)}\n`);
    json(request)
      .then((run) => play(run as Run, print, () => response.destroyed))
      .catch((error) => response.destroyed || faults.push(error))
      .finally(() => response.end());
  });
  // Port 0 lets the system pick a free one, which `install` can read only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');

  const played = {
    /** Assign it to hold an agent back. */
    beforeStep(_step: PlayedStep): unknown {
      return undefined;
    },
    /** Writes `claude` into a folder that stands first on PATH. */
    install(bin: string): void {
      mkdirSync(bin, { recursive: true });
      // The ending `.cjs` makes Node accept `require`, whatever package the folder belongs to.
      writeFileSync(join(bin, 'played.cjs'), program(`http://127.0.0.1:${(server.address() as AddressInfo).port}`));
      // With `exec` Node takes the shell's place, so a signal to `claude` reaches the program
      // itself.
      writeFileSync(join(bin, 'claude'), `#!/bin/sh\nexec '${process.execPath}' '${bin}/played.cjs' "$@"\n`, {
        mode: 0o755,
      });
    },
    /** Throws what the script has thrown. */
    stop(): void {
      // `close` alone would leave responses open that are still being played. Cutting them also
      // tells their plays that they are over.
      server.closeAllConnections();
      server.close();
      if (faults.length > 0) throw faults[0];
    },
  };
  return played;
}
