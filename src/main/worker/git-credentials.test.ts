import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, describe, expect, it } from 'vitest';
import { gitCredentialsPath, rememberGithubToken, storedGithubCredentialEnv, withGithubToken } from './git-credentials';
import { gitHome, read, runGit, writeFiles } from './testing/git-fixture';

const home = gitHome();

/** What git would sign in with. */
function signIn(host: string, options: string[] = []): string | undefined {
  const input = `protocol=https\nhost=${host}\n\n`;
  const env = { ...process.env, ...storedGithubCredentialEnv(), GIT_ASKPASS: 'false' };
  try {
    const args = [...options, 'credential', 'fill'];
    const answer = execFileSync('git', args, { input, env, encoding: 'utf8', stdio: ['pipe', 'pipe', 'ignore'] });
    return /^password=(.*)$/m.exec(answer)?.[1];
  } catch {
    return undefined;
  }
}

beforeAll(() => {
  expect(storedGithubCredentialEnv()).toEqual({ GIT_TERMINAL_PROMPT: '0' });
});

describe('the stored token', () => {
  it('signs git in to GitHub, and takes in no other password', async () => {
    await rememberGithubToken(' a/b \n');
    await rememberGithubToken('  ');
    expect([signIn('github.com'), signIn('example.com')]).toEqual(['a/b', undefined]);
    expect([
      statSync(gitCredentialsPath()).mode & 0o777,
      statSync(join(home.path, '.config/plove')).mode & 0o777,
    ]).toEqual([0o600, 0o700]);
    // git offers every password that worked to all its helpers.
    const input = 'protocol=https\nhost=example.com\nusername=me\npassword=mine\n\n';
    execFileSync('git', ['credential', 'approve'], { input, env: { ...process.env, ...storedGithubCredentialEnv() } });
    expect(read(home.path, '.config/plove/git-credentials')).toBe('https://x-access-token:a%2Fb@github.com\n');
  });
});

it("leaves the environment's own settings for git in place", async () => {
  await rememberGithubToken('token');
  const own = { GIT_CONFIG_COUNT: '1', GIT_CONFIG_KEY_0: 'user.name', GIT_CONFIG_VALUE_0: 'Own Name' };
  const env = { ...process.env, ...own, ...storedGithubCredentialEnv(own) };
  const setting = (name: string) => execFileSync('git', ['config', name], { env, encoding: 'utf8' }).trim();
  expect(setting('user.name')).toBe('Own Name');
  expect(setting('credential.https://github.com.helper')).toContain(gitCredentialsPath());
});

describe('withGithubToken', () => {
  it("gives one command a token in place of the person's own sign-in, and leaves nothing behind", async () => {
    writeFiles(home.path, { 'own sign-in': 'https://me:own@github.com\n' });
    runGit(home.path, 'config', '--global', 'credential.helper', `store --file='${join(home.path, 'own sign-in')}'`);
    expect(signIn('github.com')).toBe('own');
    const used = await withGithubToken('once', async (options) => {
      expect(options.join(' ')).not.toContain('once');
      return signIn('github.com', options);
    });
    expect(used).toBe('once');
    await expect(withGithubToken('once', () => Promise.reject(new Error('failed')))).rejects.toThrow('failed');
    expect(readdirSync(join(home.path, '.config/plove'))).toEqual(['git-credentials']);
    expect(await withGithubToken(undefined, async (options) => options)).toEqual([]);
    expect(existsSync(join(home.path, 'own sign-in'))).toBe(true);
  });
});
