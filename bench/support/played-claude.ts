import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { makeRepo } from '../../src/main/worker/testing/git-fixture';

const PIECES = Array.from({ length: 9 }, (_, n) => `Part ${n} of what the agent says about this step of it. `);
const EDIT_EVERY = 10;
const FILES = 20;

/** Claude Code as a bench plays it, on a project of its own: each step says 450 characters and makes a call. */
export async function playClaude(home: string) {
  const files = Object.fromEntries(Array.from({ length: FILES }, (_, n) => [`${n}.ts`, '// The end\n']));
  const project = makeRepo(join(home, 'project'), files);
  const door = createServer();
  await once(door.listen(0, '127.0.0.1'), 'listening');
  const tool = once(door, 'connection').then(([socket]) => socket as Socket);
  const { port } = door.address() as { port: number };
  /** Late pieces are made up for, so that a busy computer doesn't stretch the steps. */
  let dueAt = 0;
  const pathOf = (n: number) => join(project, `${n % FILES}.ts`);

  function call(n: number) {
    if (n % EDIT_EVERY > 0) return { name: 'Bash', input: { command: `npm test -- ${n}` } };
    const path = pathOf(n / EDIT_EVERY);
    const before = readFileSync(path, 'utf8');
    const edit = { old_string: '// The end\n', new_string: `export const step${n} = ${n};\n// The end\n` };
    writeFileSync(path, before.replace(edit.old_string, edit.new_string));
    const told = { filePath: path, oldString: edit.old_string, newString: edit.new_string, originalFile: before };
    return { name: 'Edit', input: { file_path: path, ...edit }, told };
  }

  return {
    script: `exec '${process.execPath}' -e "require('net').connect(${port}, '127.0.0.1').pipe(process.stdout)"`,
    async step(n: number, pieceMs: number) {
      const socket = await tool;
      const id = `msg_${n}`;
      const callId = `toolu_${n}`;
      const say = (line: object) => socket.write(`${JSON.stringify(line)}\n`);
      const stream = (event: object) => say({ type: 'stream_event', event });
      const whole = (content: object) => say({ type: 'assistant', message: { id, content: [content] } });
      if (n === 0) say({ type: 'system', subtype: 'init', session_id: 'all-day' });
      stream({ type: 'message_start', message: { id, usage: { input_tokens: 1200, output_tokens: 64 } } });
      stream({ type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } });
      const words = [`Step ${n}. `, ...PIECES];
      for (const text of words) {
        stream({ type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } });
        dueAt = pieceMs ? dueAt + pieceMs : performance.now();
        if (pieceMs) await delay(Math.max(0, dueAt - performance.now()));
      }
      whole({ type: 'text', text: words.join('') });
      const { name, input, told } = call(n);
      whole({ type: 'tool_use', id: callId, name, input });
      const content = [{ type: 'tool_result', tool_use_id: callId, content: 'ok\n'.repeat(20) }];
      say({ type: 'user', message: { role: 'user', content }, ...(told && { tool_use_result: told }) });
    },
    close: () => door.close(),
  };
}

/** Waits until the chat on view shows what that step says. */
export async function shown(page: Page, step: number): Promise<void> {
  const isThere = `document.querySelector('main').textContent.includes('Step ${step}.')`;
  while (!(await page.evaluate(isThere))) await delay(20);
}
