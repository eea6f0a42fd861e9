import type { AuthState } from '../common/desktop';
import { emitter } from '../platform/emitter';
import type { Broadcast } from './broadcast';
import type { UserFiles } from './user-files';

const FILE = 'auth.json';
const LEGACY_FILE = 'auth.bin';
/** Sign-ins for servers that the application went to before. */
const OTHERS_FILE = 'auth-others.json';

function sameAddress(a: unknown, b: string): boolean {
  return typeof a === 'string' && URL.canParse(a) && URL.canParse(b) && new URL(a).href === new URL(b).href;
}

export function isAuthState(value: unknown): value is AuthState {
  const { token, user } = (value ?? {}) as Partial<AuthState>;
  return typeof token === 'string' && token !== '' && typeof user?.id === 'string' && user.id !== '';
}

export type Auth = ReturnType<typeof createAuth>;

interface SavedSignIn extends AuthState {
  serverUrl?: unknown;
  /** The application's own server may answer at another address the next time. */
  isOwnServer?: boolean;
}

/**
 * The sign-in: its file, its copy in memory, and those who hear of its changes. It counts for one server only; those for
 * others wait until the application goes there again.
 */
export function createAuth(options: {
  files: UserFiles;
  serverUrl: string;
  isOwnServer?: boolean;
  broadcast: Broadcast;
}) {
  const { files, serverUrl, isOwnServer = false, broadcast } = options;
  const events = emitter<{ changed: (auth: AuthState | null) => void }>();
  let current: AuthState | null = null;

  const isForThisServer = (saved: SavedSignIn) =>
    (isOwnServer && saved.isOwnServer === true) || sameAddress(saved.serverUrl, serverUrl);

  function savedSignIns(): SavedSignIn[] {
    const others = files.readJson(OTHERS_FILE);
    return [files.readJson(FILE), ...(Array.isArray(others) ? others : [])].filter(isAuthState);
  }

  function loadAuth(): AuthState | null {
    const saved = savedSignIns().find(isForThisServer);
    return saved ? { token: saved.token, user: saved.user } : null;
  }

  function saveOthers(): void {
    const others = savedSignIns().filter((saved) => !isForThisServer(saved));
    if (others.length > 0) files.write(OTHERS_FILE, JSON.stringify(others));
    else files.remove(OTHERS_FILE);
  }

  function saveAuth({ token, user }: AuthState): void {
    try {
      saveOthers();
      files.write(FILE, JSON.stringify({ token, user, serverUrl, ...(isOwnServer && { isOwnServer }) }));
    } catch (cause) {
      throw new Error('The sign-in could not be saved on this computer.', { cause });
    }
    files.remove(LEGACY_FILE);
  }

  function clearAuth(): void {
    for (const clear of [saveOthers, () => files.remove(FILE), () => files.remove(LEGACY_FILE)]) {
      try {
        clear();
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
      events.emit('changed', next);
    },

    /** Whether somebody has signed in to the application's own server, while it goes to another one now. */
    hasLeftOwnServer: () => !isOwnServer && savedSignIns().some((saved) => saved.isOwnServer === true),

    onAuthChange: (listener: (auth: AuthState | null) => void) => events.on('changed', listener),
  };
}
