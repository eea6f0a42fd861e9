/** Signing an agent's command-line tool in with a person's own subscription, from what its terminal prints. */
import { type CliBackend, isCliBackend } from '../../../common/agent-tools';
import { parseUrl } from '../../lib/parse-url';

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

/** The subscription that a tool signs in with, and whether it gives a code for the sign-in page or takes one from it. */
const SIGN_INS: Record<CliBackend, { plan: string; givesCode: boolean }> = {
  'claude-code': { plan: 'Claude', givesCode: false },
  codex: { plan: 'ChatGPT', givesCode: true },
  opencode: { plan: 'OpenCode', givesCode: false },
};

export const signInOf = (backend: string | null | undefined) =>
  SIGN_INS[isCliBackend(backend) ? backend : 'claude-code'];

export interface SignInPrompt {
  url: string | null;
  deviceCode: string | null;
}

/** The last sign-in link and the last device code in a terminal's output. A link that was wrapped is joined again. */
export function extractSignInPrompt(output: string): SignInPrompt {
  const text = stripAnsi(output).replaceAll('\r', '');
  const lines = text.split('\n').map((line) => line.trim());
  const continuesLink = (line = '') => URL_CHARS.test(line) && !/^https?:\/\//.test(line);
  let url: string | null = null;
  for (let at = 0; at < lines.length; at += 1) {
    let link = /https:\/\/\S+/.exec(lines[at]!)?.[0];
    if (!link) continue;
    while (continuesLink(lines[at + 1])) link += lines[++at];
    link = link.replace(/[)>.,;'"\]]+$/, '');
    if (SIGN_IN_HOSTS.test(parseUrl(link)?.hostname ?? '')) url = link;
  }
  return { url, deviceCode: text.match(/\b[A-Z\d]{4}-[A-Z\d]{4,5}\b/g)?.at(-1) ?? null };
}
