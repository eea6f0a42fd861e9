import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { useStubModel as pointAtModel } from './agent-tools';
import type { StubGithub } from './stub-github';

interface Wrapped {
  github: StubGithub;
  /** The folder of the real agent tools and the address of the scripted model. Without them only git is wrapped. */
  tools?: { bin: string; modelUrl: string };
}

/**
 * The homes of hosted agents are made at run time, and their workers get next to nothing of the environment but PATH.
 * So this fills `bin`, which must stand first on PATH, with programs that bring their settings themselves: git takes
 * the stand-in's repositories for github.com, and the agent tools speak to the scripted model.
 */
export function writeToolWrappers(bin: string, { github, tools }: Wrapped): void {
  mkdirSync(bin, { recursive: true });
  const write = (name: string, script: string) =>
    writeFileSync(join(bin, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  const programs = execFileSync('git', ['--exec-path'], { encoding: 'utf8' }).trim();
  const common = `GIT_CONFIG_SYSTEM='${join(import.meta.dirname, 'gitconfig')}'`;
  write('git', `export ${common}\nexec '${programs}/git' -c '${github.insteadOf()}' "$@"`);
  if (!tools) return;

  const settings = join(bin, '.settings');
  // A key that the server sent with the run goes first.
  const env = Object.entries(pointAtModel(settings, tools.modelUrl)).map(
    ([name, value]) => `export ${name}="${name === 'ANTHROPIC_API_KEY' ? `\${${name}:-${value}}` : value}"`,
  );
  // Tools start side by side in one home: none may find half a file.
  const copy = (file: string) =>
    `[ -e ~/${file} ] || { mkdir -p ~/${dirname(file)}; cp '${settings}/${file}' ~/${file}.$$; mv ~/${file}.$$ ~/${file}; }`;
  const steps = {
    claude: [],
    codex: [copy('.codex/config.toml')],
    opencode: [
      'mkdir -p ~/.config/opencode/node_modules',
      copy('.config/opencode/package-lock.json'),
      copy('.config/opencode/opencode.json'),
    ],
  };
  for (const [name, lines] of Object.entries(steps)) {
    write(name, [...env, ...lines, `exec '${tools.bin}/${name}' "$@"`].join('\n'));
  }
}
