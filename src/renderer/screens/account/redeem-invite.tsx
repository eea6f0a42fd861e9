import { useEffect, useEffectEvent } from 'react';
import { useParams, usePathname } from '../../api/tab-nav';
import { Button } from '../../kit/button';
import { ButtonLink } from '../../kit/button-link';
import { DeadEnd } from '../../kit/dead-end';
import { PageLoading } from '../../kit/page-loading';
import { useAction } from '../../lib/use-action';
import { useRouter } from '../../navigation/router';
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

  if (!error) return <PageLoading>{progress}</PageLoading>;
  return (
    <DeadEnd reason={<span className="text-danger-text">{error}</span>}>
      <Button onClick={redeem}>Try again</Button>
      <ButtonLink href="/dashboard" variant="ghost">
        Back to dashboard
      </ButtonLink>
    </DeadEnd>
  );
}
