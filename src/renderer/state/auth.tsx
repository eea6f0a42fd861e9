import {
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import type { AuthState, AuthUser } from '../../common/desktop';
import { RECORDS_MS } from '../api/client';
import { desktop, platformConfig } from '../api/platform';
import { UNAUTHORIZED_EVENT } from '../api/request';
import { setTokenGetter } from '../api/token';
import { keepUnchanged } from '../lib/keep-unchanged';
import { clearKeptState } from '../lib/kept-state';
import { listen } from '../lib/listen';
import { writeStored } from '../lib/page-storage';
import { createStore, useStore } from '../lib/store';
import { clearRoomSnapshots } from './room-snapshots';

// Heard from the first moment on, since the host may sign in or out between its start data and the first drawing.
const pushed = createStore<AuthState | null | undefined>(undefined);
desktop.auth.onChange(pushed.set);

/** Its value says only that the profile has changed: page storage tells the other windows. */
const PROFILE_CHANGE_KEY = 'nuvra:profile-changed';

/** Name and picture as the server knows them. */
export interface UserProfile {
  /** The token it was loaded with; it counts for no other. */
  token: string;
  name?: string;
  avatarUrl?: string;
}

/** The profile, "signed-out" when the server no longer knows the token, null when it can't be had now. */
async function fetchProfile(token: string): Promise<UserProfile | 'signed-out' | null> {
  try {
    const answer = await fetch(`${platformConfig.apiBase}/auth/me`, {
      headers: { Authorization: `Bearer ${token}` },
      // While one is asked for, no other is: a server that hangs must not keep an ended sign-in from being noticed.
      signal: AbortSignal.timeout(RECORDS_MS),
    });
    if (answer.status === 401) return 'signed-out';
    if (!answer.ok) return null;
    const body = (await answer.json()) as { user?: { name?: string }; avatarUrl?: string | null };
    return { token, name: body.user?.name, avatarUrl: body.avatarUrl || undefined };
  } catch {
    return null;
  }
}

export interface AuthValue {
  user: AuthUser | null;
  /** Always null: the token is handed out by `getToken` alone. */
  token: null;
  /** True only outside the provider. */
  loading: boolean;
  isSignedIn: boolean;
  getToken: () => Promise<string | null>;
  logout: () => Promise<void>;
  avatarUrl?: string;
  /** Loads name and picture again after a change, in the person's other windows too. */
  refresh: () => Promise<void>;
}

const AuthContext = createContext<AuthValue>({
  user: null,
  token: null,
  loading: true,
  isSignedIn: false,
  getToken: async () => null,
  logout: async () => {},
  refresh: async () => {},
});

export const useAuth = (): AuthValue => useContext(AuthContext);

export function AuthProvider({ initial, children }: { initial: AuthState | null; children: ReactNode }) {
  const auth = useStore(pushed, (auth) => (auth === undefined ? initial : auth));
  const token = auth?.token ?? null;

  // While drawing, so that nothing of the next person is drawn from what the one before has left.
  const userId = auth?.user.id;
  const lastUserId = useRef(userId);
  if (lastUserId.current !== userId) {
    lastUserId.current = userId;
    clearRoomSnapshots();
    clearKeptState();
  }

  const getToken = useCallback(async () => token, [token]);
  const currentToken = useRef(token);
  // Ahead of all effects in which screens start to load.
  useLayoutEffect(() => {
    currentToken.current = token;
    setTokenGetter(getToken);
  }, [token, getToken]);

  const [profile, setProfile] = useState<UserProfile | null>(null);
  const refresh = useCallback(async () => {
    if (!token) return;
    const result = await fetchProfile(token);
    // A refusal of the former token must not end the sign-in that took its place.
    if (!result || currentToken.current !== token) return;
    if (result === 'signed-out') await desktop.auth.signOut();
    // A new `user` at each 401 could make a screen ask again, and be refused again.
    else setProfile((held) => keepUnchanged(held, result));
  }, [token]);
  useEffect(() => void refresh(), [refresh]);
  useEffect(() => listen(window, { storage: ({ key }) => key === PROFILE_CHANGE_KEY && refresh() }), [refresh]);
  // A new password ends the sign-in while the app runs. Only the profile's answer decides: a 401 may have other causes.
  useEffect(() => {
    let isChecking = false;
    const onUnauthorized = () => {
      if (isChecking) return;
      isChecking = true;
      void refresh().finally(() => {
        isChecking = false;
      });
    };
    return listen(window, { [UNAUTHORIZED_EVENT]: onUnauthorized });
  }, [refresh]);

  const value = useMemo<AuthValue>(() => {
    const known = profile?.token === token ? profile : null;
    return {
      user: auth && { ...auth.user, name: known?.name || auth.user.name },
      token: null,
      loading: false,
      isSignedIn: auth !== null,
      getToken,
      logout: () => desktop.auth.signOut(),
      avatarUrl: known?.avatarUrl,
      async refresh() {
        await refresh();
        writeStored(PROFILE_CHANGE_KEY, String(Date.now()));
      },
    };
  }, [auth, profile, token, getToken, refresh]);
  return <AuthContext value={value}>{children}</AuthContext>;
}
