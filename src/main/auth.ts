import type { AuthState } from '../common/desktop';
import type { Broadcast } from './broadcast';
import type { UserFiles } from './user-files';

const FILE = 'auth.json';
const LEGACY_FILE = 'auth.bin';

function sameAddress(a: unknown, b: string): boolean {
  return typeof a === 'string' && URL.canParse(a) && URL.canParse(b) && new URL(a).href === new URL(b).href;
}

export function isAuthState(value: unknown): value is AuthState {
  const { token, user } = (value ?? {}) as Partial<AuthState>;
  return typeof token === 'string' && token !== '' && typeof user?.id === 'string' && user.id !== '';
}

export type Auth = ReturnType<typeof createAuth>;

/** The sign-in: its file, its copy in memory, and those who hear of its changes. It counts for one server only. */
export function createAuth(options: { files: UserFiles; serverUrl: string; broadcast: Broadcast }) {
  const { files, serverUrl, broadcast } = options;
  const listeners = new Set<(auth: AuthState | null) => void>();
  let current: AuthState | null = null;

  function loadAuth(): AuthState | null {
    const saved = files.readJson(FILE) as (AuthState & { serverUrl?: unknown }) | null;
    if (!isAuthState(saved) || !sameAddress(saved.serverUrl, serverUrl)) return null;
    return { token: saved.token, user: saved.user };
  }

  function saveAuth(auth: AuthState): void {
    try {
      files.writePrivate(FILE, JSON.stringify({ token: auth.token, user: auth.user, serverUrl }));
    } catch (cause) {
      throw new Error('The sign-in could not be saved on this computer.', { cause });
    }
    files.remove(LEGACY_FILE);
  }

  function clearAuth(): void {
    for (const file of [FILE, LEGACY_FILE]) {
      try {
        files.remove(file);
      } catch (error) {
        console.error('[auth] the saved sign-in could not be deleted', error);
      }
    }
  }

  return {
    getAuth: () => current,

    /** The signed-in user's id, "" when nobody is signed in. */
    currentUserId: () => current?.user.id ?? '',

    restoreAuth(): AuthState | null {
      current = loadAuth();
      return current;
    },

    /** A sign-in that can't be saved fails and changes nothing; a sign-out always takes effect. */
    setAuth(next: AuthState | null): void {
      if (next) saveAuth(next);
      else clearAuth();
      current = next;
      broadcast('auth:changed', next);
      for (const listener of listeners) listener(next);
    },

    onAuthChange(listener: (auth: AuthState | null) => void): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}
