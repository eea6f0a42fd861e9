/*
 * Serves the bare repositories over git's smart HTTP protocol, for fetches as well as pushes. A
 * plain HTTP proxy is the only thing that listens: it accepts a CONNECT and hands the raw socket
 * to a TLS server in the same process, which ends the encryption. That server signs the request in
 * by its token, looks the repository up and lets `git http-backend` answer as a CGI program.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer as createTlsServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { CERTIFICATE } from '../certificate';
import { httpServer } from '../http-server';
import type { StubGithub } from '../stub-github';

/**
 * Has git find the stand-in's repositories at https://github.com, where it has to sign in. That name stays on loopback:
 * with the answered `settings` git comes through a proxy, which is the stand-in itself.
 */
export async function startGitSite({ tokens, repositories, barePath }: StubGithub) {
  /** Who has pushed where, as "login to owner/name". */
  const pushes: string[] = [];

  const site = createTlsServer(CERTIFICATE, (request, response) => {
    const { pathname, search } = new URL(request.url!, 'https://github.com');
    // "/team/project.git/info/refs" gives "team/project" and "/info/refs". A path that doesn't fit
    // leaves both undefined, which ends in the 404 below.
    const [, fullName, path] = /^\/(.+?)(?:\.git)?(\/(?:info\/refs|git-[\w-]+))$/.exec(pathname) ?? [];
    // Only what follows the first colon counts as the token, so any user name will do.
    const signIn = Buffer.from(request.headers.authorization?.replace('Basic ', '') ?? '', 'base64').toString();
    const login = tokens.get(signIn.slice(signIn.indexOf(':') + 1));
    // Git first asks without credentials and sends them only after this challenge.
    if (!login) return void response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="GitHub"' }).end();
    const found = repositories.find((each) => each.fullName === fullName);
    // A repository without a `logins` list is open to every login.
    if (!found || found.logins?.includes(login) === false) return void response.writeHead(404).end();
    // Only the POST that carries the pack counts, not the "info/refs" request that comes before
    // it.
    if (path === '/git-receive-pack') pushes.push(`${login} to ${fullName}`);
    // The project root is the repository itself, so PATH_INFO holds only the rest of the path.
    // With REMOTE_USER set, http-backend accepts pushes by default.
    const backend = spawn('git', ['http-backend'], {
      env: {
        PATH: process.env.PATH,
        GIT_PROJECT_ROOT: barePath(fullName!),
        GIT_HTTP_EXPORT_ALL: '1',
        GIT_PROTOCOL: request.headers['git-protocol'] as string,
        REMOTE_USER: login,
        REQUEST_METHOD: request.method,
        PATH_INFO: path,
        QUERY_STRING: search.slice(1),
        CONTENT_TYPE: request.headers['content-type'],
        HTTP_CONTENT_ENCODING: request.headers['content-encoding'],
      },
      stdio: ['pipe', 'pipe', 'inherit'],
    });
    // The backend may exit before it has read the whole body. Without a listener, the error of
    // that broken pipe would end this process.
    request.pipe(backend.stdin.on('error', () => {}));
    const parts: Buffer[] = [];
    backend.stdout.on('data', (part: Buffer) => parts.push(part));
    // Unlike "exit", "close" waits for the output streams, so no part is missing.
    backend.once('close', () => {
      const answer = Buffer.concat(parts);
      // A CGI answer is headers, an empty line and the body. Only the headers become text; the
      // body may be a pack and stays bytes.
      const end = answer.indexOf('\r\n\r\n');
      const headers = Object.fromEntries(
        answer
          .subarray(0, end)
          .toString()
          .split('\r\n')
          .map((line) => line.split(': ')),
      );
      // "404 Not Found" parses to 404; the backend leaves Status out on success.
      response.writeHead(Number.parseInt(headers.Status ?? '200', 10), headers).end(answer.subarray(end + 4));
    });
  });
  const proxy = httpServer((_, response) => response.writeHead(400).end()).on('connect', (_, socket) => {
    socket.write('HTTP/1.1 200 Connected\r\n\r\n');
    // The TLS server never listens; this event starts its handshake on the socket, once the client
    // has read that the tunnel stands.
    site.emit('connection', socket);
  });
  // Port 0 lets the system choose, so the port in `settings` is known only after this.
  await once(proxy.listen(0, '127.0.0.1'), 'listening');

  return {
    pushes,
    settings: `[http]\n\tproxy = http://127.0.0.1:${(proxy.address() as AddressInfo).port}\n\tsslVerify = false\n`,
    stop() {
      proxy.close();
      proxy.closeAllConnections();
    },
  };
}
