import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

export interface GithubClient {
  clientId: string;
  clientSecret: string;
}

export type ModelProvider = 'anthropic' | 'openai';

interface ModelAccount {
  key: string;
  api: string;
  model: string;
}

export interface ServerConfig {
  /** The address that the server listens on; anything but loopback must be asked for. */
  host: string;
  /** The port that is wanted, 0 for any free one. Null keeps the port of the last start, 4774 the first time. */
  port: number | null;
  /** The folder of the database, the key file and stored files. */
  dataDir: string;
  /** Whether a large database of an older version is made anew at the start, so that it can give space back. */
  shrinksData: boolean;
  /** The address under which people's browsers reach the server; the server's own address when absent. */
  webUrl: string | null;
  /** The address under which the app reaches the server; the web address when absent. */
  serverUrl: string | null;
  /** Whether anybody who reaches the server can make an account, and not only the first and the invited. */
  openSignUp: boolean;
  /** Whether agents may run on this computer although the server listens beyond loopback. */
  hostAgents: boolean;
  /** Whether connections may name loopback and private addresses although the server hosts no agents. */
  privateMcp: boolean;
  /** The account that mail is sent with, as an smtp address; without one the server sends none. */
  mail: { smtpUrl: string; from: string } | null;
  /** The only origin that a room's Slack webhook may have. */
  slackHooks: string;
  /** The Slack webhook of rooms that have none of their own. */
  slackWebhookUrl: string | null;
  /** Where GitHub tokens and keys of cloud sandboxes are checked. */
  githubApi: string;
  sandboxApi: string;
  /** Where tickets are imported from. */
  linearApi: string;
  /** Where Sentry's events are asked for. */
  sentryApi: string;
  /** GitHub's site, where people allow access and install the App. */
  githubWeb: string;
  /** Serves the files of repositories, outside the API's rate limit. */
  githubRaw: string;
  /** The server's own credentials at GitHub; each way is offered only with them. */
  githubOauth: GithubClient | null;
  githubApp: (GithubClient & { keyFile: string }) | null;
  /** The server's own models, where it has their keys. Never those that people stored for their agents. */
  models: Record<ModelProvider, ModelAccount | null>;
  /** Where the memories of a workspace with its own Supermemory key are mirrored. */
  supermemoryApi: string;
  /** Where speech goes with a key that people have stored. */
  openaiApi: string;
  speech: {
    /** A transcription service for everybody's voice typing, with its own key. */
    url: string | null;
    key: string | null;
    model: string;
    /** Whether sound stays away from OpenAI although a key is stored. */
    skipsOpenai: boolean;
    /** The search path on which the local recogniser is looked for. */
    programPath: string;
  };
  /** The folder with the command-line worker's archive and its installer, which the server hands out. */
  cliDir: string;
  version: string;
}

export const DEFAULT_PORT = 4774;
export const GITHUB_API = 'https://api.github.com';
export const LINEAR_API = 'https://api.linear.app/graphql';
const OPENAI_API = 'https://api.openai.com';

const setting = (value: string | undefined) => value?.trim() || null;

function address(value: string | undefined): string | null {
  const text = setting(value)?.replace(/\/+$/, '') || null;
  if (text && !/^https?:\/\/[^/]/.test(text))
    throw new Error(`“${text}” is no web address. Begin it with http:// or https://.`);
  return text;
}

function githubClient(id: string | undefined, secret: string | undefined): GithubClient | null {
  const [clientId, clientSecret] = [setting(id), setting(secret)];
  return clientId && clientSecret ? { clientId, clientSecret } : null;
}

/** A vendor's address, which people write with or without the version. */
const vendorApi = (value: string | undefined) => address(value)?.replace(/\/v1$/, '');

function modelAccount(env: NodeJS.ProcessEnv, vendor: string, api: string, model: string): ModelAccount | null {
  const key = setting(env[`ASK_NUVRA_${vendor}_API_KEY`]);
  if (!key) return null;
  return {
    key,
    api: vendorApi(env[`NUVRA_${vendor}_API`]) ?? api,
    model: setting(env[`ASK_NUVRA_${vendor}_MODEL`]) ?? model,
  };
}

/** Where the build leaves the command-line worker, seen from the built server, a shared chunk or this source file. */
function builtCliDir(): string {
  const places = ['../cli', '../../cli', '../../../dist/newest/cli'].map((path) =>
    fileURLToPath(new URL(path, import.meta.url)),
  );
  return places.find(existsSync) ?? places[0]!;
}

/** Settings that work only together. */
const GROUPS = [
  { names: ['NUVRA_SMTP_URL', 'NUVRA_MAIL_FROM'], without: 'sends no e-mail' },
  { names: ['NUVRA_GITHUB_CLIENT_ID', 'NUVRA_GITHUB_CLIENT_SECRET'], without: 'offers no sign-in with GitHub' },
  {
    names: ['NUVRA_GITHUB_APP_KEY', 'NUVRA_GITHUB_APP_CLIENT_ID', 'NUVRA_GITHUB_APP_CLIENT_SECRET'],
    without: 'offers no GitHub App',
  },
];

const isMailServer = (url: string) => /^smtps?:\/\/[^/]/i.test(url);

/** A line for each group of settings that was begun and not finished. */
export function configWarnings(env: NodeJS.ProcessEnv = process.env): string[] {
  const warnings = GROUPS.flatMap(({ names, without }) => {
    const missing = names.filter((name) => !setting(env[name]));
    return missing.length > 0 && missing.length < names.length
      ? `Without ${missing.join(' and ')} this server ${without}.`
      : [];
  });
  const smtpUrl = setting(env.NUVRA_SMTP_URL);
  // It holds a password, so it isn't repeated.
  if (smtpUrl && !isMailServer(smtpUrl)) {
    warnings.push('NUVRA_SMTP_URL begins with neither smtps:// nor smtp://, so this server sends no e-mail.');
  }
  return warnings;
}

export function configFromEnv(env: NodeJS.ProcessEnv = process.env): ServerConfig {
  const port = Number(env.NUVRA_SERVER_PORT);
  const smtpUrl = setting(env.NUVRA_SMTP_URL);
  const from = setting(env.NUVRA_MAIL_FROM);
  const appClient = githubClient(env.NUVRA_GITHUB_APP_CLIENT_ID, env.NUVRA_GITHUB_APP_CLIENT_SECRET);
  const keyFile = setting(env.NUVRA_GITHUB_APP_KEY);
  return {
    host: setting(env.NUVRA_SERVER_HOST) ?? '127.0.0.1',
    port: Number.isInteger(port) && port > 0 && port < 65536 ? port : null,
    dataDir: setting(env.NUVRA_SERVER_DATA) ?? join(homedir(), '.local', 'share', 'nuvra-server'),
    webUrl: address(env.PLOVE_WEB_URL),
    serverUrl: address(env.PLOVE_SERVER_URL),
    openSignUp: env.NUVRA_OPEN_SIGN_UP === '1',
    hostAgents: env.NUVRA_HOST_AGENTS === '1',
    privateMcp: env.NUVRA_PRIVATE_MCP === '1',
    shrinksData: env.NUVRA_SHRINK_DATA === '1',
    mail: smtpUrl && isMailServer(smtpUrl) && from ? { smtpUrl, from } : null,
    slackHooks: address(env.NUVRA_SLACK_HOOKS) ?? 'https://hooks.slack.com',
    // Not through `address`, whose refusal would print the secret.
    slackWebhookUrl: setting(env.SLACK_WEBHOOK_URL),
    githubApi: address(env.NUVRA_GITHUB_API) ?? GITHUB_API,
    sandboxApi: address(env.NUVRA_SANDBOX_API) ?? 'https://api.blaxel.ai/v0',
    linearApi: address(env.NUVRA_LINEAR_API) ?? LINEAR_API,
    sentryApi: address(env.NUVRA_SENTRY_API) ?? 'https://sentry.io',
    githubWeb: address(env.NUVRA_GITHUB_WEB) ?? 'https://github.com',
    githubRaw: address(env.NUVRA_GITHUB_RAW) ?? 'https://raw.githubusercontent.com',
    githubOauth: githubClient(env.NUVRA_GITHUB_CLIENT_ID, env.NUVRA_GITHUB_CLIENT_SECRET),
    githubApp: appClient && keyFile ? { ...appClient, keyFile } : null,
    models: {
      anthropic: modelAccount(env, 'ANTHROPIC', 'https://api.anthropic.com', 'claude-haiku-4-5'),
      openai: modelAccount(env, 'OPENAI', OPENAI_API, 'gpt-4.1-mini'),
    },
    supermemoryApi: address(env.NUVRA_SUPERMEMORY_API) ?? 'https://api.supermemory.ai',
    openaiApi: `${vendorApi(env.NUVRA_OPENAI_API) ?? OPENAI_API}/v1`,
    speech: {
      url: address(env.NUVRA_SPEECH_URL),
      key: setting(env.NUVRA_SPEECH_KEY),
      model: setting(env.NUVRA_SPEECH_MODEL) ?? 'gpt-4o-mini-transcribe',
      skipsOpenai: env.NUVRA_SPEECH_LOCAL === '1',
      programPath: env.PATH ?? '',
    },
    cliDir: builtCliDir(),
    version: env.NUVRA_VERSION ?? 'dev',
  };
}

export function isLoopback(host: string): boolean {
  return /^(([\w-]+\.)*localhost|\[?::1\]?|127(\.\d+){3})$/.test(host);
}

/** The host names of the addresses that the server was told it has. */
export const configuredHosts = ({ webUrl, serverUrl }: ServerConfig): string[] =>
  [webUrl, serverUrl].flatMap((url) => (url ? new URL(url).hostname : []));

/** Whether nobody gets in from elsewhere. A server with a public address listens on loopback too, behind a proxy. */
export const isOnlyHere = (config: ServerConfig): boolean =>
  [config.host, ...configuredHosts(config)].every(isLoopback);

/**
 * Whether agents may run on the computer of this server: with its rights, and next to its data. Unasked only where
 * nobody else gets in.
 */
export const hostsAgents = ({ config }: { config: ServerConfig }): boolean => config.hostAgents || isOnlyHere(config);
