import { spawn } from 'node:child_process';

/**
 * An opener that runs this long has found its program; some stay until that program ends. The system's tries several
 * first, which can take seconds.
 */
const SYSTEM_STARTED_MS = 10_000;
const BROWSER_STARTED_MS = 2000;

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

/** Starts a program that opens something, and waits until it has found what it needs. */
function startOpener(program: string, args: string[], startedMs: number): Promise<void> {
  const sentence = 'The system found no program that opens this address.';
  return new Promise((done, fail) => {
    const child = spawn(program, args, { stdio: 'ignore', detached: true });
    child.unref();
    const timer = setTimeout(done, startedMs);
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

/**
 * Opens a web or mail address with the program that the person uses for it. Where the system knows none for the web, the
 * command line of `browser` takes over. Fails with a sentence.
 */
export async function openExternal(url: string, browser?: readonly [string, ...string[]]): Promise<void> {
  if (!isExternalUrl(url) || !URL.canParse(url)) throw new Error('Only web and mail addresses open outside.');
  const { href } = new URL(url);
  const [program, ...args] = openCommand(process.env);
  try {
    await startOpener(program, [...args, href], SYSTEM_STARTED_MS);
  } catch (error) {
    if (!browser || href.startsWith('mailto:')) throw error;
    await startOpener(browser[0], [...browser.slice(1), href], BROWSER_STARTED_MS);
  }
}
