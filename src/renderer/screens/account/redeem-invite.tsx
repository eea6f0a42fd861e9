import { useEffect, useEffectEvent } from 'react';
import { useParams, usePathname } from '../../api/tab-nav';
import { Button } from '../../kit/button';
import { useAction } from '../../lib/use-action';
import { Link, useRouter } from '../../navigation/router';
import { useAuth } from '../../state/auth';

interface Props<Joined> {
  /** What the page says while it joins. */
  progress: string;
  join: (code: string) => Promise<Joined>;
  /** Answers the address that takes this page's place. */
  onJoined: (joined: Joined) => string;
}

/** Joins with the code in the tab's address as soon as it shows. */
export function RedeemInvite<Joined>({ progress, join, onJoined }: Props<Joined>) {
  const { code } = useParams();
  const pathname = usePathname();
  const { user, loading } = useAuth();
  const router = useRouter();
  const attemptKey = loading ? null : `${user?.id} ${code}`;
  const { run, error, setError } = useAction(attemptKey, 'Failed to join');

  const redeem = () => {
    if (!code) setError('Invalid invite link');
    else if (!user) router.replace(`/login?redirect=${encodeURIComponent(pathname)}`);
    else {
      void run(
        () => join(code),
        (joined) => router.replace(onJoined(joined)),
      );
    }
  };
  const start = useEffectEvent(redeem);
  useEffect(() => {
    if (attemptKey !== null) start();
  }, [attemptKey]);

  return (
    <div className="flex h-full flex-col items-center justify-center gap-4 p-8 text-center">
      {error ? (
        <>
          <p role="alert" className="max-w-md text-danger-text">
            {error}
          </p>
          <div className="flex items-center gap-4">
            <Button onClick={redeem}>Try again</Button>
            <Link href="/dashboard" className="text-ui text-accent-text hover:underline">
              Back to dashboard
            </Link>
          </div>
        </>
      ) : (
        <p role="status" className="text-muted">
          {progress}
        </p>
      )}
    </div>
  );
}
