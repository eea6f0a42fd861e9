/*
 * Makes requests to GitHub as the App itself. appRequest has appJwt sign a fresh token for each
 * call and passes it to githubRequest; appCredentials stops this with a conflict where no App is
 * configured.
 */
import { sign } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import type { ServerContext } from '../core/app';
import { conflict, Failure } from '../core/failure';
import { type GithubResponse, githubRequest } from './client';

export function appCredentials({ config }: ServerContext) {
  if (!config.githubApp) throw conflict('This server has no GitHub App.');
  return config.githubApp;
}

const encode = (part: object) => Buffer.from(JSON.stringify(part)).toString('base64url');

async function appJwt(ctx: ServerContext): Promise<string> {
  const { clientId, keyFile } = appCredentials(ctx);
  // JWT times are in seconds: at 1000, iat is 940 and exp 1540.
  const now = Math.floor(Date.now() / 1000);
  // GitHub allows ten minutes; the minute at each end is for clocks that differ.
  const claims = `${encode({ alg: 'RS256', typ: 'JWT' })}.${encode({ iss: clientId, iat: now - 60, exp: now + 540 })}`;
  try {
    // The key is read anew each time, and an unreadable file or unusable key ends in the same
    // failure.
    return `${claims}.${sign('sha256', Buffer.from(claims), await readFile(keyFile)).toString('base64url')}`;
  } catch {
    throw new Failure(500, 'The server can’t read the private key of its GitHub App. Tell whoever runs it.');
  }
}

/** A request in the name of the App itself. */
export async function appRequest(ctx: ServerContext, method: string, path: string): Promise<GithubResponse> {
  const response = await githubRequest(ctx, await appJwt(ctx), method, path);
  // Other statuses go back to the caller to judge.
  if (response.status === 401) throw new Failure(502, 'GitHub doesn’t accept this server’s App. Tell whoever runs it.');
  return response;
}
