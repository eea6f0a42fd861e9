import { chmodSync, mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { removeFolder } from './remove-folder';

/** A home folder of a test's own, whose login profile puts its programs on PATH: for playing agent tools. */
export interface StandInHome {
  path: string;
  /** Adds a program; the script is for `sh`. Asked for its version or for help, it only names a version. */
  program(name: string, script: string): void;
  /** Puts the environment back and removes the folder. */
  remove(): void;
}

/** Makes the home folder and has this process, and what it starts, live in it. */
export function createStandInHome(): StandInHome {
  const path = realpathSync(mkdtempSync(join(tmpdir(), 'home-')));
  const bin = join(path, 'bin');
  mkdirSync(bin);
  writeFileSync(join(path, '.profile'), `PATH="${bin}:$PATH"\n`);
  const { HOME, SHELL, PATH } = process.env;
  Object.assign(process.env, { HOME: path, SHELL: '/bin/sh', PATH: `${bin}:${PATH}` });
  return {
    path,
    program(name, script) {
      writeFileSync(
        join(bin, name),
        `#!/bin/sh\ncase "$*" in *--version | *--help) echo 1.2.3; exit ;; esac\n${script}\n`,
      );
      chmodSync(join(bin, name), 0o755);
    },
    remove() {
      for (const [name, value] of Object.entries({ HOME, SHELL, PATH })) {
        if (value === undefined) delete process.env[name];
        else process.env[name] = value;
      }
      removeFolder(path);
    },
  };
}
