/** Browsers for tests. Every page of theirs has the common patience. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Browser, chromium } from 'playwright-core';
import { WAIT_MS } from './limits';

function patient(browser: Browser): Browser {
  for (const context of browser.contexts()) context.setDefaultTimeout(WAIT_MS);
  return browser.on('context', (context) => context.setDefaultTimeout(WAIT_MS));
}

export async function launchBrowser(args: string[] = []): Promise<Browser> {
  return patient(await chromium.launch({ executablePath: process.env.NUVRA_BROWSER ?? '/usr/bin/chromium', args }));
}

export const debugPortFile = (userData: string) => join(userData, 'browser', 'DevToolsActivePort');

/** The port on which the app's browser can be driven, once the browser has written all of it down. */
export function debugPortOf(userData: string): string | undefined {
  const file = debugPortFile(userData);
  return existsSync(file) ? /^(\d+)\n/.exec(readFileSync(file, 'utf8'))?.[1] : undefined;
}

export async function connectToBrowser(port: string): Promise<Browser> {
  return patient(await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: WAIT_MS }));
}
