/**
 * A computer on which Nuvra's installer can run for real: a home and an npm prefix of its own, and a PATH with only the
 * listed programs. The vendors' sites, systemd and the npm registry are stand-ins; nothing leaves loopback.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { httpServer } from './http-server';
import { removeFolder } from './remove-folder';

const PROGRAMS =
  'sh bash env node npm git sed grep awk tr cat tar gzip mktemp mkdir touch chmod ln rm id uname ps sleep sha256sum';
const MODULES = join(import.meta.dirname, '..', 'node_modules');

export const locate = (program: string) => String(execFileSync('sh', ['-c', `command -v ${program}`])).trim();

/** The vendors' scripts lie in "vendors", named after their hosts. One that ends in ".cut" arrives half. */
const curl = () => `
for word; do case $last in -o) out=$word ;; esac; case $word in https://*) url=\${word#https://} ;; esac; last=$word; done
[ -n "$url" ] || exec ${locate('curl')} "$@"
script=$HOME/vendors/\${url%%/*}
[ ! -f "$script.cut" ] || { cat "$script.cut" > "$out"; exit 18; }
[ -f "$script" ] || exit 22
cat "$script" > "$out"`;

/** Starts what the unit names, with the unit's PATH and log. */
const SYSTEMCTL = `
unit=$HOME/.config/systemd/user/nuvra-worker.service
setting() { sed -n "s/^$1//p" "$unit"; }
case $2 in
  enable)
    eval "exec env $(setting Environment=) $(setting ExecStart=)" < /dev/null >> "$(setting StandardOutput=append:)" 2>&1 &
    echo $! > "$HOME/service.pid" ;;
  disable) kill "$(cat "$HOME/service.pid")" ;;
esac`;

/** Has the packages of this project, and records every name that it is asked for. */
async function startRegistry() {
  const asked = new Set<string>();
  const server = httpServer(({ url = '', headers }, response) => {
    const [name = '', tarball] = decodeURIComponent(url.slice(1)).split('/-/');
    asked.add(name);
    const folder = join(MODULES, name);
    if (!existsSync(join(folder, 'package.json'))) return void response.writeHead(404).end('{}');
    if (tarball) return void spawn('tar', ['-cz', '-C', dirname(folder), basename(folder)]).stdout.pipe(response);
    const manifest = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
    const versions = {
      [manifest.version]: { ...manifest, dist: { tarball: `http://${headers.host}/${name}/-/a.tgz` } },
    };
    response.end(JSON.stringify({ name, 'dist-tags': { latest: manifest.version }, versions }));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return { asked, server, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

export type BareMachine = Awaited<ReturnType<typeof createBareMachine>>;

export async function createBareMachine() {
  const home = mkdtempSync(join(tmpdir(), 'nuvra-vm-'));
  const bin = join(home, 'system');
  for (const folder of [bin, join(home, 'vendors')]) mkdirSync(folder);
  for (const program of PROGRAMS.split(' ')) symlinkSync(locate(program), join(bin, program));

  /** Puts a shell script in a program's place; null takes the program away. */
  function standIn(program: string, script: string | null): void {
    rmSync(join(bin, program), { force: true });
    if (script !== null) writeFileSync(join(bin, program), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }
  standIn('curl', curl());
  standIn('systemctl', SYSTEMCTL);

  const registry = await startRegistry();
  const env: Record<string, string> = {
    HOME: home,
    PATH: `${join(home, 'prefix', 'bin')}:${bin}`,
    npm_config_prefix: join(home, 'prefix'),
    npm_config_registry: registry.url,
  };

  /** The ids of the processes that were started here. */
  const processes = () =>
    readdirSync('/proc').filter((pid) => {
      try {
        return /^\d+$/.test(pid) && `\0${readFileSync(`/proc/${pid}/environ`, 'utf8')}`.includes(`\0HOME=${home}\0`);
      } catch {
        return false;
      }
    });

  return {
    home,
    env,
    standIn,
    processes,
    askedOfRegistry: registry.asked,
    has: (path: string) => existsSync(join(home, path)),
    read: (path: string) => readFileSync(join(home, path), 'utf8'),
    write: (path: string, text: string) => writeFileSync(join(home, path), text),
    /** Runs a command line with `sh` to its end. */
    async run(command: string): Promise<{ status: number | null; output: string }> {
      const shell = spawn('/bin/sh', ['-c', command], { cwd: home, env, stdio: ['ignore', 'pipe', 'pipe'] });
      let output = '';
      for (const stream of [shell.stdout, shell.stderr]) stream.on('data', (chunk) => (output += chunk));
      const [status] = await once(shell, 'close');
      return { status, output };
    },
    remove() {
      for (const pid of processes()) {
        try {
          process.kill(Number(pid), 'SIGKILL');
        } catch {
          // It has ended meanwhile.
        }
      }
      registry.server.close();
      removeFolder(home);
    },
  };
}
