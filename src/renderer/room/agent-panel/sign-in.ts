/** Signing an agent's command-line tool in with a person's own subscription, from what its terminal prints. */

/** The state of the sign-in is looked up this often, for five minutes. */
export const SIGN_IN_POLL_MS = 5000;
export const SIGN_IN_POLL_LIMIT = 60;

/** Where the tools send people to sign in, with all subdomains. */
export const SIGN_IN_HOSTS = /^(?:[a-z\d-]+\.)*(?:anthropic\.com|claude\.com|claude\.ai|openai\.com|chatgpt\.com)$/i;

/** A line that may be the rest of a link which the terminal has broken. */
export const URL_CHARS = /^[\w\-.~:/?#[\]@!$&'()*+,;=%]+$/;

/** Control sequences, titles and the like with their end, and other escapes of two bytes. */
const ANSI_PATTERN = /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[@-Z\\-_])/g;

export const stripAnsi = (text: string): string => text.replace(ANSI_PATTERN, '');

/** The subscription that a backend's tool signs in with. */
export function planLabel(backend: string | null | undefined): string {
  if (backend === 'codex') return 'ChatGPT';
  return backend === 'opencode' ? 'OpenCode' : 'Claude';
}
