import type { ReactNode } from 'react';
import { Spinner } from '../../kit/spinner';
import { Link } from '../../navigation/router';
import { useAuth } from '../../state/auth';

/** The screen at `path` for a person who is signed in, else the way there. */
export function SignedIn({ path, children }: { path: string; children: ReactNode }) {
  const { user, loading } = useAuth();
  if (user) return children;
  return (
    <div className="flex h-full items-center justify-center">
      {loading ? (
        <Spinner>Loading…</Spinner>
      ) : (
        <Link href={`/login?redirect=${path}`} className="text-accent-text hover:underline">
          Sign in
        </Link>
      )}
    </div>
  );
}
