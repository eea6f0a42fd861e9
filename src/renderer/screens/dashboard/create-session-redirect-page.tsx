import { useEffect } from 'react';
import { useSearchParams } from '../../api/tab-nav';
import { useRouter } from '../../shell/router';

/** "/create" is only another way into the dashboard's dialog. */
export function CreateSessionRedirectPage() {
  const org = useSearchParams().get('org');
  const router = useRouter();
  useEffect(() => {
    const workspace = org && org !== 'personal' ? `&org=${encodeURIComponent(org)}` : '';
    router.replace(`/dashboard?compose=1${workspace}`);
  }, [org, router]);
  return <div className="flex h-full items-center justify-center text-muted">Opening composer…</div>;
}
