import { existsSync, mkdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { dirname, join } from 'node:path';

/** The browser must not offer to keep or to fill in what people type into the application: keys, names, addresses. */
const PREFERENCES = {
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
};

/** A profile stays locked when its browser was killed, and for good once the computer has got another name. */
function clearForeignLock(profile: string): void {
  const lock = join(profile, 'SingletonLock');
  try {
    if (readlinkSync(lock).startsWith(`${hostname()}-`)) return;
    rmSync(lock);
  } catch {
    // There is none.
  }
}

/** Makes the browser's own folder ready for its next start. */
export function prepareProfile(profile: string): void {
  const file = join(profile, 'Default/Preferences');
  mkdirSync(dirname(file), { recursive: true });
  try {
    const kept = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {};
    if (kept.credentials_enable_service !== false) writeFileSync(file, JSON.stringify({ ...kept, ...PREFERENCES }));
  } catch (error) {
    console.error('[shell] the browser keeps its own preferences:', error);
  }
  clearForeignLock(profile);
}
