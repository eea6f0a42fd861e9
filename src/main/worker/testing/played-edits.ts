/*
 * Makes a test home's `claude` a script that carries out a fixed list of edits. `playEdits` stores
 * the script and its steps in the home; at the next run Node plays them in order, printing a JSON
 * line before and after each edit and a last one for the result. A 'wait' step deletes `go-on`
 * once it has seen it, so each wait needs the file made anew.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { StandInHome } from '../../../../test/stand-in-home';

/** An edit, or a wait until the test has made the file `go-on` beside the folder. */
export type PlayedStep = { path: string; from: string; to: string } | { path: string; content: string } | 'wait';

/** Changes files as Claude Code does, and says of each edit what that says. */
const PROGRAM = `
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

const say = (line) => console.log(JSON.stringify(line));
for (const [n, step] of JSON.parse(readFileSync(process.argv[2], 'utf8')).entries()) {
  if (step === 'wait') {
    while (!existsSync('../go-on')) await delay(10);
    rmSync('../go-on');
    continue;
  }
  const path = resolve(step.path);
  const id = process.pid + '-' + n;
  const [name, input] = 'content' in step
    ? ['Write', { file_path: path, content: step.content }]
    : ['Edit', { file_path: path, old_string: step.from, new_string: step.to }];
  say({ type: 'assistant', message: { content: [{ type: 'tool_use', id, name, input }] } });
  const old = existsSync(path) ? readFileSync(path, 'utf8') : null;
  const end = old?.includes('\\r\\n') ? '\\r\\n' : '\\n';
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, 'content' in step ? step.content : old.replace(step.from, () => step.to.replaceAll('\\n', end)));
  const originalFile = old?.replaceAll('\\r\\n', '\\n') ?? null;
  const told = 'content' in step ? { content: step.content } : { oldString: step.from, newString: step.to, replaceAll: false };
  const content = [{ type: 'tool_result', tool_use_id: id, content: 'Done' }];
  say({ type: 'user', message: { content }, tool_use_result: { filePath: path, originalFile, structuredPatch: [], ...told } });
}
say({ type: 'result', result: 'Done' });
`;

/** Has the home's `claude` make these edits when it runs next. */
export function playEdits(home: StandInHome, steps: PlayedStep[]): void {
  writeFileSync(join(home.path, 'play.mjs'), PROGRAM);
  // A step with `from` needs an existing file and changes the first match only. In a file with
  // CRLF line ends `to` is converted but `from` isn't, so it has to stay within one line there.
  writeFileSync(join(home.path, 'steps.json'), JSON.stringify(steps));
  // The relative paths hold only when `claude` is started in a folder directly inside the home.
  // Node is named by its full path, so it needn't be on the PATH of that run.
  home.program('claude', `exec '${process.execPath}' ../play.mjs ../steps.json`);
}
