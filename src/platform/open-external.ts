import { spawn } from 'node:child_process';

/** An opener that runs this long has found its program; some stay until that program ends. */
const STARTED_MS = 2000;

/** Whether the system's browser or mail program may be given this address. */
export const isExternalUrl = (url: string) => /^(https?|mailto):/i.test(url);

function openCommand(env: NodeJS.ProcessEnv): [string, ...string[]] {
  // Tests put a program of their own here.
  if (env.NUVRA_OPEN_COMMAND) return [env.NUVRA_OPEN_COMMAND];
  if (process.platform === 'darwin') return ['open'];
  // "start" is a word of the command shell, which would read more into an address than an address.
  if (process.platform === 'win32') return ['rundll32', 'url.dll,FileProtocolHandler'];
  return ['xdg-open'];
}

/** Opens a web or mail address with the program that the person uses for it. Fails with a sentence. */
export function openExternal(url: string): Promise<void> {
  if (!isExternalUrl(url) || !URL.canParse(url))
    return Promise.reject(new Error('Only web and mail addresses open outside.'));
  const [program, ...args] = openCommand(process.env);
  const sentence = 'The system found no program that opens this address.';
  return new Promise((done, fail) => {
    const child = spawn(program, [...args, new URL(url).href], { stdio: 'ignore', detached: true });
    child.unref();
    const timer = setTimeout(done, STARTED_MS);
    child.once('error', () => {
      clearTimeout(timer);
      fail(new Error(sentence));
    });
    child.once('exit', (code) => {
      clearTimeout(timer);
      if (code === 0) done();
      else fail(new Error(sentence));
    });
  });
}
