import type { ReactNode } from 'react';
import type { AuthUser } from '../../../common/desktop';
import { Spinner } from '../../kit/spinner';
import { Link } from '../../navigation/router';
import { useAuth } from '../../state/auth';

interface Props {
  path: string;
  /** Stands there until it is known whether somebody is. */
  waiting?: ReactNode;
  children: (user: AuthUser) => ReactNode;
}

/** The screen at `path` for a person who is signed in, else the way there. */
export function SignedIn({ path, waiting = <Spinner>Loading…</Spinner>, children }: Props) {
  const { user, loading } = useAuth();
  if (user) return children(user);
  return (
    <div className="flex h-full items-center justify-center">
      {loading ? (
        waiting
      ) : (
        <Link href={`/login?redirect=${path}`} className="text-accent-text hover:underline">
          Sign in
        </Link>
      )}
    </div>
  );
}
